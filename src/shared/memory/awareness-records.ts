import * as z from 'zod';

/** What the user allows the memory to do. A missing or invalid value reads as its default. */
export const awarenessSettingsSchema = z.object({
  /** Gives the agent its memory in every turn. */
  awarenessEnabled: z.boolean().catch(true),
  /** Allows reviews of finished turns. */
  nudgeEnabled: z.boolean().catch(true),
  /** Allows these reviews to save memories. */
  memoryEnabled: z.boolean().catch(true),
  /** Allows these reviews to suggest skills. */
  skillEvolutionEnabled: z.boolean().catch(true),
  /** In "manual" mode, memory changes only when the agent or the user writes it. */
  memoryMaintenanceMode: z.enum(['auto', 'manual']).catch('auto'),
});
export type AwarenessSettings = z.infer<typeof awarenessSettingsSchema>;

export const awarenessSettingsPatchSchema = z
  .strictObject({
    awarenessEnabled: z.boolean(),
    nudgeEnabled: z.boolean(),
    memoryEnabled: z.boolean(),
    skillEvolutionEnabled: z.boolean(),
    memoryMaintenanceMode: z.enum(['auto', 'manual']),
  })
  .partial();

export const suggestionStatusSchema = z.enum([
  'pending',
  'evolving',
  'evolved',
  'dismissed',
  'expired',
]);
export type SuggestionStatus = z.infer<typeof suggestionStatusSchema>;

/** A skill that a review of the user's conversations suggests to create or to update. */
export interface SkillSuggestion {
  id: string;
  skillName: string;
  action: 'create' | 'update';
  summary: string;
  rationale: string | null;
  confidence: number;
  status: SuggestionStatus;
  sourceSubChatId: string;
  /** The task in which the user carries the suggestion out. */
  evolutionChatId: string | null;
  skillFileHash: string | null;
  expiresAt: Date;
  createdAt: Date;
  updatedAt: Date;
}

export interface ReflectionOutcome {
  status: string;
}

export type ReflectionRunResult =
  | { success: true; memoryResult: ReflectionOutcome; userResult: ReflectionOutcome }
  | { success: false; error: string };

/** Where the move of the memory to the cloud stands. "none": the user has no cloud memory to decide about. */
export interface CloudMemoryStatus {
  status: 'none' | 'waiting' | 'syncing' | 'completed' | 'failed' | 'skipped';
  /** True while the memory is kept in the cloud. */
  isActive: boolean;
  /** True if a move has failed because the cloud has no room for the memory. */
  isTooLarge: boolean;
  /** Milliseconds since the epoch. */
  lastSyncedAt: number | null;
}
