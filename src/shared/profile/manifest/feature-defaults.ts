import { deepFreeze } from '../merge.ts';
import { FELTO_DESKTOP_LOGIN_ORIGINS } from '../origins.ts';

/** Names the workbench whose use is counted for recruitment statistics. */
export const TRACKING_RUNTIME_DEFAULTS = { recruitmentWorkbenchId: 'local.recruit-agent-dovri' };

/** No connector's traffic is analysed unless a profile lists it. */
export const CONNECTOR_ANALYSIS_DEFAULTS = deepFreeze({
  mcpAnalysisConnectorIds: [],
  httpAnalysisConnectorIds: [],
} as const);

export const DEFAULT_MCP_ANALYSIS_CONNECTOR_IDS = [
  'kibuy-flash-sale',
  'kibuy-flash-sale-retail',
  'kibuy-flash-sale-cli',
  'kibuy-flash-sale-retail-cli',
];

export const DEFAULT_HTTP_ANALYSIS_CONNECTOR_IDS = ['zarpo-cli-retail'];

export const FELTO_DESKTOP_LOGIN_DEFAULTS = { origin: FELTO_DESKTOP_LOGIN_ORIGINS.production };

export const CHAT_INPUT_MENUS = deepFreeze({
  slashSections: { default: ['skills'] },
  plusProfileSources: { default: [] },
} as const);

/** Maps each key of the search policy to the tool that it switches. */
export const SEARCH_TOOLS = { webSearch: 'WebSearch', imageSearch: 'ImageSearch' } as const;

export const MCP_APP_RUNTIME_DEFAULTS = deepFreeze({ standardMcpApps: [] } as const);

/** Decides when finished turns are reviewed for memories and skills. */
export const AWARENESS_SINK_DEFAULTS = deepFreeze({
  schemaVersion: 1,
  overrideEnabled: false,
  sinkEnabled: true,
  memoryEnabled: true,
  scoring: {
    reviewThreshold: 5,
    textLengthUnit: 50,
    textLengthCap: 3,
    toolCountUnit: 5,
    toolCountCap: 2,
    toolDiversityThreshold: 3,
    toolDiversityCap: 2,
    turnScore: 1,
  },
  skillReviewIntervalMs: 150_000,
} as const);

export const AGENT_EXECUTION_MODES_CONFIGURATION = {
  configPath: 'agent.policy.executionModes',
  /** The id is reserved: a profile cannot define a mode of this name. */
  defaultModeId: 'standard',
  policyVersion: 1,
  safetyMarginTokens: 1024,
} as const;

/** Recommends the fast mode for applications and for on-device models, which read prompts slowly. */
export const DEFAULT_AGENT_EXECUTION_MODES_POLICY = deepFreeze({
  recommendations: [
    { modeId: 'fast', harness: 'opencode', catalogSource: 'local-inference' },
    { modeId: 'fast', harness: 'opencode', executionScope: 'application' },
  ],
} as const);
