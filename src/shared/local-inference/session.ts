/** The key under which the model on this device stands in the list of models. */
export const LOCAL_MODEL_KEY = 'local-inference';

export const LOCAL_MODEL_SESSION_PHASES = ['active', 'ending', 'ended'] as const;

/**
 * Says how far a conversation has got with the model on this device. That model serves one conversation at a time, from
 * its first turn until the session has ended.
 */
export interface LocalModelSessionState {
  phase: (typeof LOCAL_MODEL_SESSION_PHASES)[number];
  startedAt?: string;
  endingStartedAt?: string;
}

export interface LocalModelSessionSnapshot {
  /** Whether the conversation runs on the model on this device. */
  local: boolean;
  /** Null until the first turn. */
  state: LocalModelSessionState | null;
  modelId: string | null;
  /** Whether the session should have ended by now. The user can try again. */
  endingOverdue: boolean;
}

/** The conversation that holds the model. */
export interface LocalModelSessionOwner {
  subChatId: string;
  chatId: string;
  name: string;
}

/** A newer model on this device, on which a conversation can go on. */
export interface LocalModelContinuation {
  sourceModelId: string;
  targetModelId: string;
  targetDisplayName: string;
}

export interface LocalModelOccupancy extends LocalModelSessionSnapshot {
  occupiedByOtherIdentity: boolean;
  /** Null if nobody or another identity holds the model. */
  owner: LocalModelSessionOwner | null;
  /** False if nobody looked, because the conversation runs on another model. */
  occupancyChecked: boolean;
  continuation?: LocalModelContinuation;
}

/** The server of the model on this device, as far as a conversation depends on it. */
export interface LocalRuntimeState {
  phase: 'ready' | 'starting' | 'stopped' | 'needs-preparation' | 'failed' | 'unavailable';
  errorCode?: string;
}
