import * as z from 'zod';
import type { VoiceWordSettings } from './voice-words.ts';

/** The user's choices for speaking instead of typing, apart from what is remembered (`voice-words.ts`). */
export const voiceInputSettingsSchema = z.object({
  /** Shows the microphone beside the message box. */
  enabled: z.boolean(),
  /** Null means the system's default microphone. */
  audioDeviceId: z.string().min(1).max(500).nullable(),
  /** The spoken language as two letters. Null means the language of the application. */
  language: z
    .string()
    .regex(/^[a-z]{2}$/)
    .nullable(),
  /** Dampens the voices of others. */
  voiceprintEnabled: z.boolean(),
  /** Sends the message once the text is inserted. Only for a microphone that has a button for it. */
  autoSendAfterInsertEnabled: z.boolean(),
});

export type VoiceInputSettings = z.infer<typeof voiceInputSettingsSchema>;
export type VoiceSettings = VoiceInputSettings & VoiceWordSettings;
