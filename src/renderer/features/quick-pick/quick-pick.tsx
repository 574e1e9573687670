import { useMutation, useQuery } from '@tanstack/react-query';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { buildMessageParts } from '#renderer/platform/composer/message-parts.ts';
import { BrandMark } from '#renderer/platform/design/brand-mark.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import {
  confirmOmission,
  DictationBar,
  DictationButton,
  DictationProblem,
} from '#renderer/platform/voice/session/dictation-controls.tsx';
import { useDictation } from '#renderer/platform/voice/session/use-dictation.ts';
import type { QuickPickTask } from '#shared/quick-pick.ts';
import type { SensitivePendingEvent } from '#shared/security/sensitive-checks.ts';
import { QuickPickFrame } from './quick-pick-frame.tsx';
import { quickPickHost } from './quick-pick-host-service.ts';
import { optionIdOf, TaskOptions } from './task-options.tsx';

const recentLimit = 6;
const listId = 'quick-pick-tasks';

/** Starts a task from one line of text, or opens a recent one. */
export function QuickPick() {
  const { quickPick } = useRpc();
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  /** The chosen task, which keeps its id when the list changes. Without one, Enter starts the typed task. */
  const [chosenId, setChosenId] = useState<string>();
  const recent = useQuery(quickPick.getRecentTasks.queryOptions({ limit: recentLimit }));
  const tasks = recent.data ?? [];
  const chosen = tasks.findIndex(({ id }) => id === chosenId);
  const start = useMutation({
    ...quickPick.createTask.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess() {
      setText('');
      return quickPickHost.hide();
    },
  });
  /** A message that is sent again after a failure keeps its id, so that it starts one task. */
  const userMessageId = useRef(crypto.randomUUID() as string);

  const { refetch } = recent;
  useEffect(
    () =>
      quickPickHost.onShow(() => {
        setChosenId(undefined);
        input.current?.focus();
        input.current?.select();
        void refetch();
      }),
    [refetch],
  );
  useEffect(() => quickPickHost.onBackgroundTaskComplete(() => void refetch()), [refetch]);

  const edit = (next: string): void => {
    setText(next);
    setChosenId(undefined);
    start.reset();
    userMessageId.current = crypto.randomUUID();
  };
  const dictation = useDictation({
    owner: 'quick-pick',
    source: 'quick-pick',
    text,
    box: input,
    onSend: () => void send(),
  });
  const finishSpeaking = useEffectEvent(() => dictation.finish());
  // The window hides when the user turns to another one.
  useEffect(() => {
    const finish = (): void => finishSpeaking();
    window.addEventListener('blur', finish);
    return () => window.removeEventListener('blur', finish);
  }, []);
  const choose = (index: number): void => setChosenId(tasks[index]?.id);
  const open = ({ id, latestSubChatId }: QuickPickTask): void => {
    void quickPickHost.openTask(id, latestSubChatId);
  };
  const submit = (): void => {
    if (dictation.isActive) {
      dictation.finish();
      return;
    }
    const task = tasks[chosen];
    if (task) open(task);
    else void send();
  };
  const send = async (): Promise<void> => {
    // Dictation sends with the function of an earlier render, when the text was shorter.
    const prompt = input.current!.value.trim();
    if (!prompt || start.isPending) return;
    if (dictation.retry && !(await confirmOmission())) return;
    dictation.noteSent();
    const userMessageParts = buildMessageParts({ text: prompt, mentions: [], attachments: [] });
    start.mutate({ userMessageId: userMessageId.current, prompt, userMessageParts });
  };
  const onKeyDown = (event: KeyboardEvent): void => {
    if (event.nativeEvent.isComposing) return;
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    if (step) {
      event.preventDefault();
      // The line itself is one of the places, so that the user can go back to it.
      const places = tasks.length + 1;
      choose(((chosen + 1 + step + places) % places) - 1);
    } else if (event.key === 'Enter') {
      event.preventDefault();
      submit();
    }
  };

  return (
    <QuickPickFrame>
      <div className="flex h-16 items-center gap-3 px-4">
        <BrandMark size={24} />
        <input
          ref={input}
          autoFocus
          role="combobox"
          aria-label={t('quickPick.label')}
          aria-expanded={tasks.length > 0}
          aria-controls={listId}
          aria-activedescendant={tasks[chosen] && optionIdOf(tasks[chosen])}
          placeholder={t('quickPick.placeholder')}
          value={text}
          readOnly={start.isPending}
          onChange={({ target }) => edit(target.value)}
          onKeyDown={onKeyDown}
          className="min-w-0 flex-1 bg-transparent text-title outline-none"
        />
        {!start.isPending && !dictation.isActive && <DictationButton dictation={dictation} />}
        {start.isPending && <Spinner />}
        {start.isPending && <HeldMessageObserver messageId={start.variables.userMessageId} />}
      </div>
      {dictation.isActive && (
        <div className="flex items-center gap-1 px-2 pb-2">
          <DictationBar dictation={dictation} />
        </div>
      )}
      <div className="pb-2 empty:hidden">
        <DictationProblem dictation={dictation} />
      </div>
      {start.error && (
        <p role="alert" className="px-4 pb-3 text-danger">
          {failureText(start.error)}
        </p>
      )}
      {tasks.length > 0 && (
        <TaskOptions id={listId} tasks={tasks} chosen={chosen} onChoose={choose} onOpen={open} />
      )}
      <KeyHints
        hasTasks={tasks.length > 0}
        isOpening={chosen >= 0}
        isSpeaking={dictation.isActive}
      />
    </QuickPickFrame>
  );
}

/** Brings the main window to the front when the message is held because of a secret: the question appears there. */
function HeldMessageObserver({ messageId }: { messageId: string | undefined }) {
  const { agent } = useRpc();
  useSubscription(agent.sensitivePending, undefined, {
    onData(event: SensitivePendingEvent) {
      if (event.type !== 'registered' || event.snapshot.submissionId !== messageId) return;
      void quickPickHost.openTask(null, null);
    },
  });
  return null;
}

interface KeyHintsProps {
  hasTasks: boolean;
  isOpening: boolean;
  isSpeaking: boolean;
}

function KeyHints({ hasTasks, isOpening, isSpeaking }: KeyHintsProps) {
  const hintsOfTasks = [
    ['enter', isOpening ? t('quickPick.open') : t('quickPick.start')],
    ...(hasTasks ? [['arrowup+arrowdown', t('quickPick.choose')]] : []),
    ['escape', t('quickPick.close')],
  ];
  const hintsOfSpeaking = [
    ['enter', t('voice.finish')],
    ['escape', t('voice.cancel')],
  ];
  const hints = isSpeaking ? hintsOfSpeaking : hintsOfTasks;
  return (
    <footer className="flex h-9 items-center gap-4 border-t border-line bg-sunken px-4 text-small text-muted">
      {!hasTasks && !isSpeaking && <span className="flex-1 truncate">{t('quickPick.empty')}</span>}
      {hints.map(([keys = '', action]) => (
        <span key={keys} className="flex items-center gap-1.5">
          <kbd className="font-sans text-ink">{nameKeys(keys).replace('↑+↓', '↑↓')}</kbd>
          {action}
        </span>
      ))}
    </footer>
  );
}
