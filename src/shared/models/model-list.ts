/** A model as the user can choose it. */
export interface ListedModel {
  key: string;
  displayName: string;
  modelProvider: string;
  /** Whether it reads images. */
  isVl: boolean;
  isReasoning: boolean;
  tags: readonly string[];
  contextWindow?: number;
  /** How much it can be asked to think. */
  thinkingLevels: readonly string[];
  defaultThinkingLevel?: string;
}

export interface ModelList {
  models: readonly ListedModel[];
  fetchStatus: 'success' | 'failed';
  catalogState: {
    available: boolean;
    /** The server could not be asked whether this is still right. */
    stale: boolean;
    refreshStatus: 'idle' | 'success' | 'refreshing' | 'failed';
  };
  unavailableDetails?: { reason: string };
}
