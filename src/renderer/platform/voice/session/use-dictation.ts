import { atom, useAtomValue, useStore } from 'jotai';
import { type RefObject, useEffect, useEffectEvent } from 'react';
import { Emitter } from '#shared/async/emitter.ts';
import { confirm } from '../../design/confirm.tsx';
import { usePageSession } from '../../identity/page-context.ts';
import { t } from '../../locale/t.ts';
import { countOpenDialogs, hasKeyOwner } from '../../workbench/shortcuts.ts';
import type { DictatedPassages } from './dictated-passages.ts';
import type { VoiceRun } from './voice-run.ts';

/** The text that dictation writes into. */
export interface DictationTarget {
  /** Names the text. The recording ends when another one takes its place. */
  owner: string;
  source: 'composer' | 'quick-pick';
  subChatId?: string;
  text: string;
  box: RefObject<HTMLTextAreaElement | HTMLInputElement | null>;
  /** Adds what was spoken if the user has left the box meanwhile. */
  append?: (spoken: string) => void;
  onSend: () => void;
}

export interface ActiveDictation {
  readonly id: string;
  readonly owner: string;
  readonly phase: 'starting' | 'recording' | 'finishing' | 'failed';
  /** Absent until the recorder has loaded, and after a failure that left nothing to recognise. */
  readonly run?: VoiceRun;
  /** Emits the loudness, from 0 to 1. */
  readonly levels: Emitter<number>;
  /** What was recognised so far. */
  readonly heard: string;
  readonly problem?: unknown;
  /** Recognises what is missing after a failure. */
  readonly retry?: () => void;
}

/** The window's one dictation. A failed one stays until the user has read why. */
export const activeDictationAtom = atom<ActiveDictation | undefined>(undefined);

/** The dictated passages of each text, once there are any. */
export const dictatedPassages = new Map<string, DictatedPassages>();

/** The texts on the screen. The button of a microphone dictates into the newest one. */
const shownTargets: object[] = [];

type Store = ReturnType<typeof useStore>;

function drop(store: Store, dictation: ActiveDictation | undefined): void {
  dictation?.run?.cancel();
  store.set(activeDictationAtom, undefined);
}

/** Returns false if the user keeps the speech that a failure has left, which may belong to another text. */
async function dropFailed(store: Store): Promise<boolean> {
  const failed = store.get(activeDictationAtom);
  if (!failed?.retry) return true;
  const question = { title: t('voice.restart.title'), action: t('voice.restart.action') };
  if (!(await confirm(question)) || store.get(activeDictationAtom) !== failed) return false;
  drop(store, failed);
  return true;
}

/** Ends the recording. If the microphone is not open yet, it stays closed. */
function finish(store: Store): void {
  const dictation = store.get(activeDictationAtom);
  if (dictation?.phase === 'starting') drop(store, dictation);
  else if (dictation?.phase === 'recording') dictation.run?.finish();
}

/** Calls `cancel` for the Escape key while nothing else needs it. */
function useCancelWithEscape(
  isActive: boolean,
  box: DictationTarget['box'],
  cancel: () => void,
): void {
  const cancelWithEscape = useEffectEvent((event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
    if (countOpenDialogs() > 0 || hasKeyOwner(event, box.current)) return;
    event.preventDefault();
    cancel();
  });
  useEffect(() => {
    if (!isActive) return undefined;
    // The window's listeners come later. They would stop the turn, deny an approval or close the quick pick.
    const listen = (event: KeyboardEvent): void => cancelWithEscape(event);
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, [isActive]);
}

/** Calls `onToggle` for the button of a microphone if this is the newest text on the screen. */
function useMicrophoneButton(onToggle: (trigger: string) => void): void {
  const session = usePageSession();
  const toggle = useEffectEvent(onToggle);
  useEffect(() => {
    const own = {};
    shownTargets.push(own);
    const stopListening = session.onDesktopEvent('onToggleVoiceRecording', ({ source }) => {
      if (shownTargets.at(-1) === own) toggle(source);
    });
    return () => {
      shownTargets.splice(shownTargets.indexOf(own), 1);
      stopListening();
    };
  }, [session]);
}

/** Lets the user speak instead of typing. */
export function useDictation(target: DictationTarget) {
  const session = usePageSession();
  const store = useStore();
  const { text } = target;
  // The texts of the next user have the same names.
  const owner = `${session.scope.identityKey}:${target.owner}`;
  const current = useAtomValue(activeDictationAtom);
  const active = current?.owner === owner ? current : undefined;
  const isRunning = current !== undefined && current.phase !== 'failed';

  const start = async (trigger?: string): Promise<void> => {
    if (isRunning || !(await dropFailed(store))) return;
    const id = crypto.randomUUID();
    const levels = new Emitter<number>();
    store.set(activeDictationAtom, { id, owner, phase: 'starting', levels, heard: '' });
    // The user can press Enter or Escape there.
    target.box.current?.focus();
    const { runDictation } = await import('./run-dictation.ts');
    await runDictation({ id, session, store, target: { ...target, owner }, trigger });
  };
  const cancel = (): void => {
    drop(store, active);
    target.box.current?.focus();
  };

  const isActive = active !== undefined && isRunning;
  useCancelWithEscape(isActive, target.box, cancel);

  useMicrophoneButton((trigger) => {
    if (isRunning) finish(store);
    else void start(trigger);
  });

  useEffect(
    () => () => {
      const left = store.get(activeDictationAtom);
      if (left?.owner === owner) finish(store);
    },
    [store, owner],
  );
  useEffect(() => dictatedPassages.get(owner)?.follow(text), [owner, text]);

  return {
    active,
    /** True while the user dictates into this text. */
    isActive,
    isBusyElsewhere: isRunning && !active,
    /** Call it when the user is about to speak. */
    prepare: () =>
      void import('./run-dictation.ts').then(({ prepareDictation }) => prepareDictation(session)),
    start: () => void start(),
    finish: (): void => {
      if (!active) return;
      finish(store);
      // The button disappears, and would take the focus with it.
      target.box.current?.focus();
    },
    /** Recognises what is missing after a failure. Absent if that is lost. */
    retry:
      active?.retry &&
      ((): void => {
        active.retry?.();
        target.box.current?.focus();
      }),
    cancel,
    /** Call it when the text is sent. Learns from the user's corrections. */
    noteSent: (): void => {
      if (active) drop(store, active);
      const { source, subChatId } = target;
      for (const edit of dictatedPassages.get(owner)?.takeCorrections() ?? []) {
        session.rpc.voice.learn.mutate({ ...edit, source, subChatId }).catch(() => {});
      }
    },
  };
}

export type DictationControls = ReturnType<typeof useDictation>;
