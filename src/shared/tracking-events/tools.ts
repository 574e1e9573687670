/** How the agent's tools are used. */
export const TOOL_EVENTS = Object.freeze({
  AGENT_CALL_START: 'tool_agent_call_start',
  AGENT_CALL_RESULT: 'tool_agent_call_result',
  AGENT_CALL_DIAGNOSTIC: 'tool_agent_call_diagnostic',
} as const);

export const SETTINGS_EVENTS = Object.freeze({ HEARTBEAT: 'settings_heartbeat' } as const);

/** What the user lets the agent remember. */
export const AWARENESS_EVENTS = Object.freeze({ MODE_TOGGLED: 'awareness_mode_toggled' } as const);
