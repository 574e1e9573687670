/** A discount on a model's price during a daily window. */
export interface ModelPromotion {
  active: boolean;
  ruleId: string;
  discountFactor: number;
  beforePromotionPriceFactor?: number;
  /** These are keyed by language. */
  badge: Record<string, string>;
  description: Record<string, string>;
  windowStart: string;
  windowEnd: string;
  timezone: string;
}

/** A model as the user can choose it. */
export interface ListedModel {
  key: string;
  displayName: string;
  modelProvider: string;
  /** True if the model accepts images. */
  isVl: boolean;
  isReasoning: boolean;
  tags: readonly string[];
  contextWindow?: number;
  /** The thinking levels that the user can choose from. */
  thinkingLevels: readonly string[];
  defaultThinkingLevel?: string;
  promotion?: ModelPromotion;
  /** When the next discount starts, in milliseconds since the epoch. */
  discountCountdownTargetAt?: number;
}

/** A model that the user has connected with their own key. */
export interface CustomModel {
  key: string;
  displayName: string;
  byokModelKey: string;
  provider: string;
  format: string;
  /** The name of the model on its server. */
  model: string;
  isVl: boolean;
  isReasoning: boolean;
  maxInputTokens: number;
  maxOutputTokens: number;
  extraParams: Record<string, unknown> | null;
  /** The names of the stored secrets. */
  parameterKeys: readonly string[];
}

export interface ModelList {
  models: readonly ListedModel[];
  customModels: readonly CustomModel[];
  fetchStatus: 'success' | 'failed';
  catalogState: {
    available: boolean;
    /** True if the last refresh failed, so the list may be out of date. */
    stale: boolean;
    refreshStatus: 'idle' | 'success' | 'refreshing' | 'failed';
  };
  unavailableDetails?: { reason: string };
}

/** The thinking levels of every own-key model that reasons. A null effort leaves the choice to the server. */
export const customThinkingPolicy = {
  defaultLevel: 'medium',
  efforts: new Map([
    ['off', null],
    ['low', 'low'],
    ['medium', 'medium'],
    ['high', 'high'],
  ] as const) as ReadonlyMap<string, 'low' | 'medium' | 'high' | null>,
};

/** Returns every model that the user can choose: the catalogue's first, then their own. */
export function listSelectableModels({
  models = [],
  customModels = [],
}: Partial<ModelList> = {}): ListedModel[] {
  const own = customModels.map(({ key, displayName, isVl, isReasoning }) => ({
    key,
    displayName,
    modelProvider: 'custom',
    isVl,
    isReasoning,
    tags: [],
    thinkingLevels: isReasoning ? [...customThinkingPolicy.efforts.keys()] : [],
  }));
  return [...models, ...own];
}
