import { useAtomValue } from 'jotai';
import { ChevronRight } from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSkillTitle } from '#renderer/platform/skills/use-skill-title.ts';
import { processFoldingAtom } from '#renderer/platform/workbench/process-folding.ts';
import { useConversationState } from '../conversation/use-conversation.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useExpanded } from '../conversation/use-expanded.ts';
import { describeStep } from './describe-step.ts';
import { StepDetails } from './step-details.tsx';
import { StepLinks } from './step-links.tsx';
import { buildSteps, stateOfStep, type Step } from './step.ts';

/**
 * Only the last steps of a long list are shown, both while it runs and afterwards, so the layout does not jump.
 */
const shownAtOnce = 4;

const lineClass =
  'group -ml-2 flex min-h-7 w-[calc(100%+1rem)] items-center gap-2 rounded-control px-2 py-0.5 text-left text-muted transition-colors hover:bg-hover hover:text-ink';

/** Lists the steps that the agent took between two texts. */
export function StepList({ parts }: { parts: readonly MessagePart[] }) {
  return (
    <div className="py-1">
      <Steps steps={buildSteps(parts)} />
    </div>
  );
}

function Steps({ steps }: { steps: readonly Step[] }) {
  const [isOpen, setIsOpen] = useExpanded(`steps:${steps[0]?.key}`);
  const isFolded = useAtomValue(processFoldingAtom) === 'result' && !isOpen;
  const hidden = steps.length > shownAtOnce + 1 && isFolded ? steps.length - shownAtOnce : 0;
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

/** Shows one step as a line that expands to its details. */
function StepLine({ step }: { step: Step }) {
  const [isOpen, setIsOpen] = useExpanded(`step:${step.key}`);
  const isWaiting = useConversationState(({ interactions }) =>
    interactions.some(({ interactionId }) => `:${step.key}`.endsWith(`:${interactionId}`)),
  );
  const state = isWaiting ? 'waiting' : stateOfStep(step);
  const { icon: Icon, action, subject: described, duration } = describeStep(step, state);
  const skillTitle = useSkillTitle(step.part.type === 'tool-Skill' ? described : undefined);
  const subject = skillTitle ?? described;
  const isSkipped = state === 'denied' && step.part.type === 'tool-AskUserQuestion';
  const subSteps = step.children.length;
  // A working sub-agent shows its latest steps without being opened.
  const showsSubSteps = subSteps > 0 && (isOpen || state === 'running');
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className={lineClass}
      >
        {state === 'running' ? <Spinner /> : <Icon size={16} aria-hidden />}
        <span className="shrink-0">{action}</span>
        {subject && (
          <span className="truncate text-faint group-hover:text-muted">
            {escapeHidden(subject)}
          </span>
        )}
        {subSteps > 0 && (
          <span className="shrink-0 text-small text-faint">
            {t('chat.step.subSteps', { count: subSteps })}
          </span>
        )}
        {duration !== undefined && duration >= 1000 && (
          <span className="shrink-0 text-small text-faint">{formatDuration(duration)}</span>
        )}
        {state !== 'running' && state !== 'done' && (
          <span
            className={classNames(
              'shrink-0 text-small',
              state === 'failed' ? 'text-danger' : 'text-faint',
            )}
          >
            {t(`chat.step.state.${isSkipped ? 'skipped' : state}`)}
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
      <StepLinks part={step.part} />
      {(isOpen || showsSubSteps) && (
        <div className="mt-1 mb-2 ml-2 flex flex-col gap-2 border-l border-line pl-4">
          {showsSubSteps && (
            <div role="group" aria-label={t('chat.step.subAgentSteps')}>
              <Steps steps={step.children} />
            </div>
          )}
          {isOpen && <StepDetails part={step.part} />}
        </div>
      )}
    </div>
  );
}
