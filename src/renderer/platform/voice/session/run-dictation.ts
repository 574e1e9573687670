import type { useStore } from 'jotai';
import { CodedError } from '#shared/errors.ts';
import type { PageSession } from '../../identity/page-session.ts';
import { getDesktopApi } from '../../desktop/desktop-api.ts';
import { warmUpAudio } from '../capture/browser-platform.ts';
import { VoiceObserver } from '../observation/voice-observer.ts';
import { DictatedPassages } from './dictated-passages.ts';
import { Dictation } from './dictation.ts';
import { insertSpoken } from './insert-spoken.ts';
import { TaskDictation } from './task-dictation.ts';
import {
  type ActiveDictation,
  activeDictationAtom,
  dictatedPassages,
  type DictationTarget,
} from './use-dictation.ts';
import type { VoiceRun, VoiceRunEvents, VoiceText } from './voice-run.ts';
import { asrSdkVoiceRuntime, ensureVoiceRuntime } from './voice-runtime.ts';

interface Request {
  id: string;
  session: PageSession;
  store: ReturnType<typeof useStore>;
  target: DictationTarget;
  /** Names the button of a microphone that has started it. */
  trigger?: string;
}

/** The button of this microphone can also send the message. */
const sendingTrigger = 'zuz-mic';

/** Resolves once the previous run has ended. */
let previous: Promise<unknown> = Promise.resolve();

/** Does what takes time before the first recording. Opens no microphone. */
export function prepareDictation({ rpc }: PageSession): void {
  warmUpAudio();
  void ensureVoiceRuntime();
  rpc.voice.getServer.query().catch(() => {});
}

/** Records until the user stops, and writes what was said at the cursor. Never rejects. */
export async function runDictation(request: Request): Promise<void> {
  const { id, session, store, target, trigger } = request;
  const isCurrent = (): boolean => store.get(activeDictationAtom)?.id === id;
  const update = (change: Partial<ActiveDictation>): void =>
    store.set(activeDictationAtom, (now) => (now?.id === id ? { ...now, ...change } : now));
  const clear = (): void => {
    if (isCurrent()) store.set(activeDictationAtom, undefined);
  };
  const reportRecording = (isRecording: boolean): void =>
    getDesktopApi().setVoiceRecordingState?.(isRecording, session.scope);
  const field = target.box.current;
  /** Ends the dictation, or says what is missing. */
  const settle = (run: VoiceRun, { failure: problem, retry }: VoiceText): void => {
    if (problem) {
      const retryOnce = retry && ((): void => void recogniseRest(run, retry));
      update({ phase: 'failed', run: retry && run, problem, retry: retryOnce });
    } else clear();
  };
  const recogniseRest = async (run: VoiceRun, retry: () => Promise<VoiceText>): Promise<void> => {
    update({ phase: 'finishing', heard: '' });
    try {
      const rest = await retry();
      if (isCurrent() && rest.text) write(rest, id, target, field);
      settle(run, rest);
    } catch (problem) {
      update({ phase: 'failed', problem });
    }
  };
  const observer = new VoiceObserver(session.rpc.voice.observations, id, 'chat_input');
  try {
    await Promise.all([previous, ensureVoiceRuntime()]);
    if (!isCurrent()) return observer.finish({ status: 'cancelled' });
    const run = startRun(request, observer, {
      onRecording() {
        update({ phase: 'recording' });
        reportRecording(true);
      },
      onLevel: (level) => store.get(activeDictationAtom)?.levels.emit(level),
      onText: (heard) => update({ heard }),
      onFinishing: () => update({ phase: 'finishing' }),
    });
    previous = run.result.catch(() => {});
    update({ run });
    const spoken = await run.result;
    observer.finish({ status: spoken ? 'ok' : 'cancelled', textPresent: Boolean(spoken?.text) });
    if (!spoken) return clear();
    const { failure = spoken.text ? undefined : new CodedError('SPEECH_NOT_HEARD') } = spoken;
    if (spoken.text) write(spoken, id, target, field);
    settle(run, { ...spoken, failure });
    if (trigger === sendingTrigger && !failure && (await sendsAtOnce(session))) target.onSend();
  } catch (problem) {
    observer.finish({ status: 'failed' });
    update({ phase: 'failed', run: undefined, problem });
  } finally {
    reportRecording(false);
  }
}

async function sendsAtOnce({ rpc }: PageSession): Promise<boolean> {
  return (await rpc.voice.getSettings.query()).autoSendAfterInsertEnabled;
}

function startRun(
  { id, session, target: { source, subChatId, box } }: Request,
  observer: VoiceObserver,
  events: VoiceRunEvents,
): VoiceRun {
  const textBefore = box.current?.value.slice(0, box.current.selectionStart ?? undefined);
  const options = { sessionId: id, source, subChatId, textBefore };
  const parts = { session, options, events, observer };
  const manager = asrSdkVoiceRuntime.get();
  return manager ? new TaskDictation({ manager, ...parts }) : new Dictation(parts);
}

function write(
  { text, rawText }: VoiceText,
  sessionId: string,
  { owner, append }: DictationTarget,
  field: DictationTarget['box']['current'],
): void {
  field?.focus();
  // The user may have left the page, which keeps the box but hides it, or opened a dialog.
  if (!field || document.activeElement !== field) {
    append?.(text);
    return;
  }
  const start = insertSpoken(field, text);
  const passages = dictatedPassages.get(owner) ?? new DictatedPassages();
  dictatedPassages.set(owner, passages);
  passages.add({ sessionId, rawText, insertedText: text }, field.value, start);
}
