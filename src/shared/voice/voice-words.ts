import * as z from 'zod';

/** How much of what was dictated is kept: the newest inputs, only the last one, or nothing. */
export const voiceHistoryRetentionSchema = z.enum(['recent', 'last', 'none']);
export type VoiceHistoryRetention = z.infer<typeof voiceHistoryRetentionSchema>;

/** The switches of what voice input remembers, and of what it does with the recognised text. */
export const voiceWordSettingsSchema = z.object({
  historyRetention: voiceHistoryRetentionSchema,
  /** Sends the user's words to the speech server, so that it expects them. */
  hotwordsEnabled: z.boolean(),
  /** Learns hot words and hints from the user's corrections. */
  learningEnabled: z.boolean(),
  /** Gives the learned hints to the model that polishes. */
  memoryEnabled: z.boolean(),
  /** Lets the user's model tidy the text before it is inserted. */
  polishEnabled: z.boolean(),
});
export type VoiceWordSettings = z.infer<typeof voiceWordSettingsSchema>;

export interface VoiceHistoryItem {
  id: number;
  rawText: string;
  finalText: string;
  targetAppName: string | null;
  insertMethod: string;
  insertStatus: string;
  errorMessage: string | null;
  createdAt: Date;
}

/** Longer texts are sentences, not names or terms. */
export const maxHotwordLength = 48;

export interface VoiceHotword {
  id: number;
  text: string;
  enabled: boolean;
  /** "manual" if the user added it, "learned" if it comes from a correction. */
  source: string;
  createdAt: Date;
  /** Also the time of the last use. */
  updatedAt: Date;
}

/** A dictated text that the user has corrected. */
export interface VoiceEdit {
  /** What the speech server heard. */
  rawText?: string;
  /** What was inserted, after polishing. */
  insertedText: string;
  /** The same passage after the user's corrections. */
  finalText: string;
  /** Where the text was inserted, for example "chat_input". */
  source: string;
  sessionId?: string;
  subChatId?: string;
  targetAppName?: string;
}
