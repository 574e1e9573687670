import { ChevronRight } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useKept } from '../conversation/kept-state.ts';
import { StepLine, stepLineClass } from './step-line.tsx';
import { buildSteps, type Step } from './step.ts';

/** Of many steps only the last are shown, while they run and afterwards, so that nothing moves at the end. */
const shownAtOnce = 4;

export function StepList({ parts }: { parts: readonly MessagePart[] }) {
  return (
    <div className="py-1">
      <Steps steps={buildSteps(parts)} />
    </div>
  );
}

export function Steps({ steps }: { steps: readonly Step[] }) {
  const [isOpen, setIsOpen] = useKept(`steps:${steps[0]?.key}`, false);
  const hidden = steps.length > shownAtOnce + 1 && !isOpen ? steps.length - shownAtOnce : 0;
  return (
    <>
      {hidden > 0 && (
        <button type="button" className={stepLineClass} onClick={() => setIsOpen(true)}>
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
