import { z } from 'zod';
import { subChatSchema } from './turn-queue.ts';

export interface ListedModel {
  key: string;
  displayName: string;
  modelProvider?: string;
  /** Whether it takes images. */
  isVl: boolean;
  tags: string[];
}

/** A model that the user reaches with a key of their own. */
export interface ListedCustomModel {
  key: string;
  displayName: string;
  provider?: string;
  isVl: boolean;
}

export interface ModelList {
  models: ListedModel[];
  customModels: ListedCustomModel[];
  fetchStatus: 'success' | 'failed';
  catalogState: {
    available: boolean;
    /** The service could not be asked; this is what it said last. */
    stale: boolean;
    refreshStatus: 'idle' | 'success' | 'refreshing' | 'failed';
  };
  unavailableDetails?: { reason: string };
}

/** Another model for a conversation, from its next turn on. */
export const modelSwitchSchema = subChatSchema.extend({ targetModeKey: z.string().min(1) });
