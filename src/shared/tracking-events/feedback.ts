/** What users do with the feedback dialog and with the buttons below an answer. */
export const FEEDBACK_EVENTS = Object.freeze({
  FEEDBACK_DIALOG_ACTION_CLK: 'feedback_dialog_action_clk',
  ATTITUDE_LIKE_CLICK: 'attitude_like_click',
  ATTITUDE_DISLIKE_CLICK: 'attitude_dislike_click',
  ATTITUDE_CANCEL_CLICK: 'attitude_cancel_click',
  ARTIFACT_ATTITUDE_CLICK: 'artifact_attitude_click',
} as const);
