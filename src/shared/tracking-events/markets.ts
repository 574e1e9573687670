import * as z from 'zod';

/** The events of the markets for skills, plugins and connectors. */
export const MARKET_EVENTS = Object.freeze({
  INSTALL_SUCCESS: 'market_install_success',
  INSTALL_FAILED: 'market_install_failed',
  SWITCH: 'market_switch',
} as const);

/** The events of the skill screens. */
export const SKILL_SCREEN_EVENTS = Object.freeze({
  INSTALL_FAILED: 'skill_install_failed',
  UPLOAD: 'skill_upload',
  CREATE_WITH_DOVRI: 'skill_create_with_dovri',
} as const);

/** The events of the connector screens that only the analytics service counts. */
export const TALLYO_EVENTS = Object.freeze({
  CONNECTORS_DETAIL_EXP: 'connectors_detail_exp',
} as const);

/** What users do with applications, and how it ended. */
export const OFFICE_APPS_EVENTS = Object.freeze({
  ACTION_CLK: 'office_apps_action_clk',
  ACTION_RESULT: 'office_apps_action_result',
} as const);

/** Calls of framed market pages. */
export const BRIDGE_EVENTS = Object.freeze({
  INVOKE: 'bridge_invoke',
  INVOKE_FAILED: 'bridge_invoke_failed',
} as const);

/** What framed market pages do with skills. */
export const SKILL_BRIDGE_EVENTS = Object.freeze({
  PAGE_VIEW: 'skill_page_view',
  INSTALL: 'skill_install',
  USE_ATTEMPT: 'skill_use_attempt',
  BUILTIN_TOGGLE: 'skill_builtin_toggle',
} as const);

const text = z.string().max(500).optional();

/** What pages may report of a market. */
export const marketEventSchema = z.object({
  event_type: z.enum([
    ...Object.values(MARKET_EVENTS),
    ...Object.values(SKILL_SCREEN_EVENTS),
    ...Object.values(TALLYO_EVENTS),
    ...Object.values(OFFICE_APPS_EVENTS),
    ...Object.values(BRIDGE_EVENTS),
    ...Object.values(SKILL_BRIDGE_EVENTS),
  ]),
  channel: text,
  origin: text,
  method: text,
  object_id: text,
  duration_ms: z.number().optional(),
  target: text,
  version: text,
  action: text,
  is_builtin: z.boolean().optional(),
  connector_id: text,
  content_type: text,
  item_id: text,
  item_name: text,
  collection_id: text,
  previous_market_id: text,
  market_id: text,
  previous_market_name: text,
  market_name: text,
  folder_name: text,
  skill_name: text,
  source: text,
  success: z.boolean().optional(),
  result: text,
  error: text,
});

export type MarketEvent = z.infer<typeof marketEventSchema>;
