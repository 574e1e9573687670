import * as z from 'zod';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { dictationOptionsSchema } from '#shared/voice/dictation.ts';
import { voiceInputSettingsSchema } from '#shared/voice/input-settings.ts';
import { speechServerSchema } from '#shared/voice/speech-server.ts';
import { voiceWordSettingsSchema } from '#shared/voice/voice-words.ts';
import { getVoiceInputSettings } from './input-settings.ts';
import { canAutoSendAfterInsert } from './native/hardware-triggers.ts';
import { observationProcedures } from './observation/procedures.ts';
import { learnFromVoiceEditInBackground } from './polish/learning.ts';
import { getDictationService } from './session/dictation.ts';
import { getSpeechStatus, setSpeechServer } from './session/speech-server.ts';
import { getAllVoiceSettings, updateAllVoiceSettings } from './voice-settings.ts';
import {
  clearVoiceInputHistory,
  deleteVoiceInputHistoryItem,
  listVoiceInputHistory,
} from './words/history.ts';
import {
  addVoiceInputHotword,
  clearVoiceInputHotwords,
  deleteVoiceInputHotword,
  listVoiceInputHotwords,
  setVoiceInputHotwordEnabled,
} from './words/hotwords.ts';
import {
  clearVoiceInputMemory,
  deleteVoiceInputMemoryEntry,
  listVoiceInputMemoryEntries,
  replaceVoiceInputMemoryEntry,
} from './words/voice-memory.ts';

const session = z.object({ sessionId: z.uuid() });
const row = z.object({ id: z.int() });
const passage = z.string().max(100_000);
const settingsSchema = z
  .object({ ...voiceInputSettingsSchema.shape, ...voiceWordSettingsSchema.shape })
  .partial();

export const voiceProcedures = router({
  getServer: identityProcedure.query(() => getSpeechStatus()),
  /** Saves the server once it has transcribed a test, or with null removes it. */
  setServer: identityProcedure
    .input(speechServerSchema.nullable())
    .mutation(({ input }) => setSpeechServer(input)),

  getSettings: identityProcedure.query(() => ({
    ...getAllVoiceSettings(),
    canAutoSendAfterInsert: canAutoSendAfterInsert(),
  })),
  updateSettings: identityProcedure
    .input(settingsSchema)
    .mutation(({ input }) => updateAllVoiceSettings(input)),

  /** Shows the settings page in the main window, whichever window asks. */
  openSettings: identityProcedure.mutation(async ({ ctx }) => {
    const window =
      windowManager.getMainWorkspaceWindow() ?? (await windowManager.createMainWindow());
    bringToFront(window, { retry: true });
    const event = { settingsTab: 'voice-input' };
    const message = { channel: 'devizovev-connector:navigate', event } as const;
    pageMessages.sendDeeplinkMessage(window, message, ctx.scope);
  }),

  /** Returns the microphone to record from. Fails if the user has named no speech server. */
  start: identityProcedure.input(dictationOptionsSchema).mutation(async ({ ctx, input }) => {
    const { audioDeviceId, language } = getVoiceInputSettings();
    const spoken = language ?? getLanguage().slice(0, 2);
    await getDictationService().start({ language: spoken, ...input }, ctx.caller);
    return { audioDeviceId };
  }),
  /** Returns false once the dictation takes no more audio. */
  sendAudio: identityProcedure
    .input(session.extend({ samples: z.instanceof(Uint8Array) }))
    .mutation(({ input: { samples, sessionId } }) =>
      getDictationService().sendAsrAudio(samples, sessionId),
    ),
  finish: identityProcedure
    .input(session)
    .mutation(({ input }) => getDictationService().finish(input.sessionId)),
  /** Recognises what a finished dictation has missed, and returns only that. */
  retry: identityProcedure
    .input(session)
    .mutation(({ input }) => getDictationService().retry(input.sessionId)),
  /** Drops what was said, also what a finished dictation has missed. */
  cancel: identityProcedure
    .input(session)
    .mutation(({ input }) => getDictationService().cancel(input.sessionId)),
  /** Learns from the user's corrections of a dictated text, if the user wants that. */
  learn: identityProcedure
    .input(
      z.object({
        rawText: passage,
        insertedText: passage,
        finalText: passage,
        source: z.string().max(40),
        sessionId: z.uuid(),
        subChatId: z.string().optional(),
      }),
    )
    .mutation(({ input }) => learnFromVoiceEditInBackground(input)),

  listHistory: identityProcedure.query(() => listVoiceInputHistory()),
  deleteHistoryItem: identityProcedure
    .input(row)
    .mutation(({ input }) => deleteVoiceInputHistoryItem(input.id)),
  clearHistory: identityProcedure.mutation(() => clearVoiceInputHistory()),

  listHotwords: identityProcedure.query(() => listVoiceInputHotwords()),
  addHotword: identityProcedure
    .input(z.object({ text: z.string().trim().min(1).max(100) }))
    .mutation(({ input }) => addVoiceInputHotword(input.text)),
  setHotwordEnabled: identityProcedure
    .input(row.extend({ enabled: z.boolean() }))
    .mutation(({ input: { id, enabled } }) => setVoiceInputHotwordEnabled(id, enabled)),
  deleteHotword: identityProcedure
    .input(row)
    .mutation(({ input }) => deleteVoiceInputHotword(input.id)),
  clearHotwords: identityProcedure.mutation(() => clearVoiceInputHotwords()),

  listHints: identityProcedure.query(() => listVoiceInputMemoryEntries()),
  replaceHint: identityProcedure
    .input(z.object({ before: z.string(), after: z.string().trim().min(1).max(2000) }))
    .mutation(({ input: { before, after } }) => replaceVoiceInputMemoryEntry(before, after)),
  deleteHint: identityProcedure
    .input(z.object({ text: z.string() }))
    .mutation(({ input }) => deleteVoiceInputMemoryEntry(input.text)),
  clearHints: identityProcedure.mutation(() => clearVoiceInputMemory()),

  observations: observationProcedures,
});
