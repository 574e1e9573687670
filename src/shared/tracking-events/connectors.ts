/** Events of the tools that control a browser or the computer. */
export const CONNECTOR_TOOL_EVENTS = Object.freeze({
  SETUP_START: 'browser_computer_setup_start',
  EXECUTION_START: 'browser_computer_call_execution_start',
  CALL_FINISH: 'browser_computer_call_finish',
} as const);

/** Events of the messaging product's command-line connector. */
export const KPW_EVENTS = Object.freeze({
  SILENT_AUTH_START: 'kpw_silent_auth_start',
  SILENT_AUTH_FINISH: 'kpw_silent_auth_finish',
  CALL_START: 'kpw_call_start',
  CALL_EXECUTION_START: 'kpw_call_execution_start',
  CALL_FINISH: 'kpw_call_finish',
  ENABLE_SUCCESS: 'kpw_enable_success',
  ENABLE_FAILED: 'kpw_enable_failed',
  ENABLE_START: 'kpw_enable_start',
  DISABLE: 'kpw_disable',
  ENABLE: 'kpw_enable',
  AUTH_START: 'kpw_auth_start',
  AUTH_SUCCESS: 'kpw_auth_success',
  AUTH_FAILED: 'kpw_auth_failed',
  LOGOUT: 'kpw_logout',
  UNINSTALL_SUCCESS: 'kpw_uninstall_success',
  MARKET_INSTALL: 'kpw_market_install',
  MARKET_UNINSTALL: 'kpw_market_uninstall',
  DETAIL_INSTALL: 'kpw_detail_install',
} as const);
