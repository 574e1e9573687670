import { ChevronRight } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversation } from '../conversation/use-conversation.ts';
import { useKept } from '../conversation/kept-state.ts';
import { describeStep } from './describe-step.ts';
import { stateOfStep, type Step } from './step.ts';

const StepDetails = lazy(() => import('./step-details.tsx'));

export const stepLineClass =
  'group -ml-2 flex min-h-7 w-[calc(100%+1rem)] items-center gap-2 rounded-control px-2 py-0.5 text-left text-muted transition-colors hover:bg-hover hover:text-ink';

/** One thing that the agent did, in a line that opens. */
export function StepLine({ step }: { step: Step }) {
  const [isOpen, setIsOpen] = useKept(`step:${step.key}`, false);
  const { durations } = useConversation();
  const { icon: Icon, action, subject } = describeStep(step);
  const state = stateOfStep(step);
  const duration = durations.get(step.key);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className={stepLineClass}
      >
        {state === 'running' ? <Spinner /> : <Icon size={16} aria-hidden />}
        <span className="shrink-0">{action}</span>
        {subject && <span className="truncate text-faint group-hover:text-muted">{subject}</span>}
        {duration !== undefined && duration >= 1000 && (
          <span className="shrink-0 text-small text-faint">{formatDuration(duration)}</span>
        )}
        {(state === 'failed' || state === 'denied' || state === 'interrupted') && (
          <span
            className={classNames('shrink-0 text-small', state === 'failed' ? 'text-danger' : 'text-faint')}
          >
            {t(`chat.step.state.${state}`)}
          </span>
        )}
        <ChevronRight
          size={14}
          aria-hidden
          className={classNames(
            'opacity-0 transition group-hover:opacity-100 group-focus-visible:opacity-100',
            isOpen && 'rotate-90 opacity-100',
          )}
        />
      </button>
      {isOpen && (
        <Suspense>
          <StepDetails step={step} />
        </Suspense>
      )}
    </div>
  );
}
