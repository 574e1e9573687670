import { Check, Mic, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { Emitter } from '#shared/async/emitter.ts';
import type { ErrorCode } from '#shared/errors.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { voiceInputFlag } from '#shared/voice/flag.ts';
import { useFeatureFlag } from '../../configuration/feature-flags.ts';
import { Button } from '../../design/button.tsx';
import { confirm } from '../../design/confirm.tsx';
import { failureText } from '../../design/failure-text.ts';
import { IconButton } from '../../design/icon-button.tsx';
import { showErrorToast } from '../../design/toast.tsx';
import { useRpc } from '../../identity/page-context.ts';
import { t } from '../../locale/t.ts';
import { readFailureCode } from '../../rpc/error-classifiers.ts';
import type { DictationControls } from './use-dictation.ts';

type MicrophoneErrorName = 'AbortError' | 'NotAllowedError' | 'NotFoundError' | 'NotReadableError';

/** Starts the dictation. Renders nothing if the user has switched voice input off. */
export function DictationButton({ dictation }: { dictation: DictationControls }) {
  if (!useFeatureFlag(voiceInputFlag)) return null;
  return (
    <IconButton
      icon={Mic}
      label={t('voice.speak')}
      tooltipSide="top"
      disabled={dictation.isBusyElsewhere}
      onPointerEnter={dictation.prepare}
      onFocus={dictation.prepare}
      onClick={dictation.start}
    />
  );
}

/** Takes the place of the toolbar while the user speaks. */
export function DictationBar({ dictation }: { dictation: DictationControls }) {
  const { active, finish, cancel } = dictation;
  if (!active) return null;
  const { phase, heard, levels } = active;
  const isFinishing = phase === 'finishing';
  return (
    <>
      <IconButton
        icon={X}
        label={t('voice.cancel')}
        shortcut="escape"
        tooltipSide="top"
        onClick={cancel}
      />
      <div className="flex min-w-0 flex-1 items-center gap-3 px-1">
        {!isFinishing && <Level levels={levels} />}
        <p role="status" className={heard ? 'sr-only' : 'truncate text-muted'}>
          {t(`voice.phase.${phase === 'failed' ? 'finishing' : phase}`)}
        </p>
        {/* Shows the end of what does not fit. */}
        <p className="flex min-w-0 justify-end overflow-hidden whitespace-nowrap text-muted">
          {heard}
        </p>
      </div>
      <Button
        size="normal"
        kind="primary"
        icon={Check}
        isBusy={isFinishing}
        disabled={phase === 'starting'}
        onClick={finish}
      >
        {t('voice.finish')}
      </Button>
    </>
  );
}

const barCount = 24;
const barMs = 60;

/** Draws the loudness of the last second. */
function Level({ levels }: { levels: Emitter<number> }) {
  const bars = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let loudest = 0;
    let drawnAt = 0;
    return levels.on((level) => {
      loudest = Math.max(loudest, level);
      const bar = bars.current?.firstElementChild as HTMLElement | undefined;
      if (!bar || performance.now() - drawnAt < barMs) return;
      // The ear hears ratios, so that quiet speech is visible too.
      bar.style.height = `${Math.round(Math.min(1, 0.12 + Math.sqrt(loudest) * 1.4) * 100)}%`;
      bar.parentElement?.append(bar);
      loudest = 0;
      drawnAt = performance.now();
    });
  }, [levels]);
  return (
    <div ref={bars} aria-hidden className="flex h-5 shrink-0 items-center gap-0.5 text-accent">
      {Array.from({ length: barCount }, (_, index) => (
        <span key={index} className="w-0.5 rounded-full bg-current" style={{ height: '12%' }} />
      ))}
    </div>
  );
}

const problems: Partial<Record<ErrorCode | MicrophoneErrorName, LabelKey>> = {
  SPEECH_SERVER_MISSING: 'voice.problem.noServer',
  SPEECH_SERVER_UNREACHABLE: 'voice.problem.unreachable',
  SPEECH_SERVER_REFUSED: 'voice.problem.refused',
  SPEECH_SERVER_FAILED: 'voice.problem.failed',
  SPEECH_NOT_HEARD: 'voice.problem.silence',
  MICROPHONE_DISCONNECTED: 'voice.problem.disconnected',
  NotAllowedError: 'voice.problem.notAllowed',
  NotFoundError: 'voice.problem.noMicrophone',
  NotReadableError: 'voice.problem.microphoneInUse',
  AbortError: 'voice.problem.microphoneInUse',
  SDK_RECORDER_ERROR: 'voice.problem.microphoneInUse',
  VOICE_SESSION_BUSY: 'voice.problem.busy',
  SDK_CHANNEL_ERROR: 'failure.unreachable',
  SDK_CONNECTION_LOST: 'failure.unreachable',
  SDK_TIMEOUT: 'failure.unreachable',
};

/** The application's own settings cannot help with these. */
const solvedElsewhere = new Set(['NotAllowedError', 'NotFoundError', 'VOICE_SESSION_BUSY']);

/** Asks whether a message may leave without the speech that a failure has kept. */
export function confirmOmission(): Promise<boolean> {
  return confirm({ title: t('voice.omission.title'), action: t('composer.send') });
}

/** Says why the last dictation gave no text, or not all, and leads to the settings. */
export function DictationProblem({ dictation }: { dictation: DictationControls }) {
  const { voice } = useRpc();
  if (dictation.active?.phase !== 'failed') return null;
  const { retry } = dictation;
  const { problem } = dictation.active;
  const code = problem instanceof DOMException ? problem.name : readFailureCode(problem);
  const text = problems[code as ErrorCode];
  const openSettings = (): void => {
    void voice.openSettings.mutate().catch(showErrorToast);
    // The message would still be there once the user has solved the problem.
    if (!retry) dictation.cancel();
  };
  return (
    <div role="alert" className="flex flex-wrap items-center gap-2 px-4 pt-2">
      <p className="min-w-48 flex-1 text-muted">
        {text ? t(text) : failureText(problem)} {retry && t('voice.problem.kept')}
      </p>
      <div className="flex items-center gap-2">
        {retry && (
          <Button size="small" onClick={retry}>
            {t('common.retry')}
          </Button>
        )}
        {!solvedElsewhere.has(code ?? '') && (
          <Button size="small" onClick={openSettings}>
            {t('voice.openSettings')}
          </Button>
        )}
        <IconButton size="small" icon={X} label={t('common.close')} onClick={dictation.cancel} />
      </div>
    </div>
  );
}
