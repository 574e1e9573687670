/** Events of the resources that an organisation installs for its members. */
export const ENTERPRISE_DELIVERY_EVENTS = Object.freeze({
  AUTO_INSTALL_SUCCESS: 'enterprise_auto_install_success',
  AUTO_INSTALL_FAILED: 'enterprise_auto_install_failed',
} as const);

/** Events of command-line tools that an organisation has installed. */
export const ENTERPRISE_CLI_EVENTS = Object.freeze({
  INSTALL_SUCCESS: 'enterprise_cli_install_success',
  SKILL_INSTALL_ERROR: 'xepo_skill_install_error',
  SKILL_UNINSTALL_ERROR: 'xepo_skill_uninstall_error',
} as const);
