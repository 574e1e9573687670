import * as z from 'zod';

export const SECURITY_EVENTS = {
  SANDBOX_ACCESS_DECISION: 'sandbox_access_decision',
  AUTO_REVIEW_REQUEST_FINISHED: 'auto_review_request_finished',
  SENSITIVE_DATA_DECISION: 'sensitive_data_decision',
  /** What the policy of a managed computer says about its control by other devices. */
  REMOTE_CONTROL_POLICY_OBSERVED: 'remote_control_policy_observed',
} as const;

export const SECURITY_SCREEN_EVENTS = {
  CENTER_SETTING_CHANGE: 'security_center_setting_change',
  CENTER_RECORDS_ACTION: 'security_center_records_action',
  CENTER_RECORDS_VIEW: 'security_center_records_view',
  CENTER_RECORDS_FILTER: 'security_center_records_filter',
  SETTINGS_LEGACY_SECURITY_ENVIRONMENT_EXP: 'settings_legacy_security_environment_exp',
  SETTINGS_LEGACY_SECURITY_ENVIRONMENT_CLK: 'settings_legacy_security_environment_clk',
} as const;

export const securityScreenEventSchema = z
  .object({ event_type: z.enum(SECURITY_SCREEN_EVENTS) })
  .catchall(z.union([z.string().max(64), z.number(), z.boolean()]));

export type SecurityScreenEvent = z.infer<typeof securityScreenEventSchema>;
