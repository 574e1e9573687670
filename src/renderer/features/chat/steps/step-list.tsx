import { ChevronRight } from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationState } from '../conversation/use-conversation.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useKept } from '../conversation/kept-state.ts';
import { describeStep } from './describe-step.ts';
import { StepDetails } from './step-details.tsx';
import { buildSteps, stateOfStep, type Step } from './step.ts';

/** Of many steps only the last are shown, while they run and afterwards, so that nothing moves at the end. */
const shownAtOnce = 4;

const lineClass =
  'group -ml-2 flex min-h-7 w-[calc(100%+1rem)] items-center gap-2 rounded-control px-2 py-0.5 text-left text-muted transition-colors hover:bg-hover hover:text-ink';

/** What the agent did between two texts. */
export function StepList({ parts }: { parts: readonly MessagePart[] }) {
  return (
    <div className="py-1">
      <Steps steps={buildSteps(parts)} />
    </div>
  );
}

function Steps({ steps }: { steps: readonly Step[] }) {
  const [isOpen, setIsOpen] = useKept(`steps:${steps[0]?.key}`, false);
  const hidden = steps.length > shownAtOnce + 1 && !isOpen ? steps.length - shownAtOnce : 0;
  return (
    <>
      {hidden > 0 && (
        <button type="button" className={lineClass} onClick={() => setIsOpen(true)}>
          <ChevronRight size={16} aria-hidden />
          {t('chat.earlierSteps', { count: hidden })}
        </button>
      )}
      {steps.slice(hidden).map((step) => (
        <StepLine key={step.key} step={step} />
      ))}
    </>
  );
}

/** One thing that the agent did, in a line that opens. */
function StepLine({ step }: { step: Step }) {
  const [isOpen, setIsOpen] = useKept(`step:${step.key}`, false);
  const { icon: Icon, action, subject, duration } = describeStep(step);
  const state = stateOfStep(step);
  const interaction = useConversationState(({ interactions }) =>
    interactions.find(({ interactionId }) => `:${step.key}`.endsWith(`:${interactionId}`)),
  );
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className={lineClass}
      >
        {state === 'running' && !interaction ? <Spinner /> : <Icon size={16} aria-hidden />}
        {/* Nothing is "running" that still waits for a yes. */}
        <span className="shrink-0">{interaction?.surfaceDetails?.title ?? action}</span>
        {subject && <span className="truncate text-faint group-hover:text-muted">{subject}</span>}
        {duration !== undefined && duration >= 1000 && (
          <span className="shrink-0 text-small text-faint">{formatDuration(duration)}</span>
        )}
        {(state === 'failed' || state === 'interrupted') && (
          <span
            className={classNames(
              'shrink-0 text-small',
              state === 'failed' ? 'text-danger' : 'text-faint',
            )}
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
        <div className="mt-1 mb-2 ml-2 flex flex-col gap-2 border-l border-line pl-4">
          {step.children.length > 0 && (
            <div>
              <Steps steps={step.children} />
            </div>
          )}
          <StepDetails part={step.part} />
        </div>
      )}
    </div>
  );
}
