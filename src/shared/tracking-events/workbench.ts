/** The events that the main window and its settings record. */
export const WORKBENCH_EVENTS = Object.freeze({
  TAB_VIEW: 'tab_view',
  SSO_SESSION: 'workbench_sso_session',
  SSO_RECOVERY: 'workbench_sso_recovery',
  DMG_MOUNT_DETECTED: 'dmg_mount_detected',
  DMG_MOUNT_BANNER_DISMISSED: 'dmg_mount_banner_dismissed',
  MAC_PERMISSION_GRANTED: 'mac_permission_granted',
  SETTINGS_AUTO_UPDATE_EXP: 'settings_auto_update_exp',
  SETTINGS_AUTO_UPDATE_TOGGLE_CLK: 'settings_auto_update_toggle_clk',
  SETTINGS_AUTO_UPDATE_RESULT: 'settings_auto_update_result',
} as const);

export const CAMPAIGN_BAR_EVENTS = Object.freeze({
  SHOWN: 'campaign_bar_shown',
  CLICKED: 'campaign_bar_clicked',
  DISMISSED: 'campaign_bar_dismissed',
} as const);
