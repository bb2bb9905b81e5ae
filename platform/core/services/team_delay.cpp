#include "threading/team_delay.hpp"

constinit nuq::team_delay nuq_core_team_delay;
