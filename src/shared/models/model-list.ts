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
}

/** A model that the user has connected with their own key. */
export interface CustomModel {
  key: string;
  displayName: string;
  provider: string;
  isVl: boolean;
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
