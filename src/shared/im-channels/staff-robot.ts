/** Whether the user can write to the robot that employees share, and if not, why. */
export type StaffRobotEligibility =
  | { eligible: true }
  | {
      eligible: false;
      reason: 'auth-required' | 'staff-identity-missing' | 'service-unavailable';
    };
