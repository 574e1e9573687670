import { ArrowLeft, ArrowRight } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import {
  type CopyOptions,
  type OnboardingFeature,
  type OnboardingLabels,
  resolveOnboardingCopy,
} from './copy.ts';
import { FeaturePicture } from './feature-picture.tsx';
import { ReadingSetup } from './reading-setup.tsx';

export type ReadingMode = 'comfortable' | 'efficient';

export type StepDirection = 'next' | 'previous' | 'none';

/** The last feature page whose step is reported, and the step of the reading set-up. */
const lastFeatureStep = 3;
const readingSetupStep = 4;
/** Lets the pressed button be seen before the tour disappears. */
const completionDelayMs = 270;

interface OnboardingPagesProps extends CopyOptions {
  initialReadingMode?: ReadingMode;
  onComplete: (completion: { readingMode: ReadingMode; lastFeature: number }) => void;
  onSkip: () => void;
  onStepChange?: (step: number, direction: StepDirection) => void;
  className?: string;
}

/** Shows a short tour of the product, one feature per page, and then asks how the user wants to read. */
export function OnboardingPages(props: OnboardingPagesProps) {
  const { initialReadingMode = 'comfortable', onComplete, onSkip, onStepChange, className } = props;
  const { features, labels } = resolveOnboardingCopy(props);
  const [page, setPage] = useState(0);
  const [readingMode, setReadingMode] = useState(initialReadingMode);
  const [isFinishing, setIsFinishing] = useState(false);
  const reportStart = useEffectEvent((): void => {
    onStepChange?.(0, 'none');
  });
  useEffect(() => reportStart(), []);

  const go = (next: number, direction: StepDirection): void => {
    setPage(next);
    if (next === features.length) onStepChange?.(readingSetupStep, direction);
    else if (next <= lastFeatureStep) onStepChange?.(next, direction);
  };
  const finish = (): void => {
    setIsFinishing(true);
    const completion = { readingMode, lastFeature: features.length };
    setTimeout(() => onComplete(completion), completionDelayMs);
  };
  const feature = features[page];
  return (
    <section
      aria-label={labels.regionLabel}
      className={classNames('relative flex min-h-0 flex-col', className)}
    >
      <div className="min-h-0 flex-1 overflow-y-auto" aria-live="polite">
        {feature ? (
          <FeaturePage key={page} feature={feature} page={page} />
        ) : (
          <ReadingSetup labels={labels} value={readingMode} onChange={setReadingMode} />
        )}
      </div>
      <footer className="flex flex-wrap items-center gap-2 border-t border-line px-6 py-4">
        <Progress labels={labels} page={page} total={features.length + 1} />
        <Button id="skip" kind="quiet" onClick={onSkip}>
          {labels.skip}
        </Button>
        {feature ? (
          <>
            <Button
              id="previous-page"
              disabled={page === 0}
              onClick={() => go(page - 1, 'previous')}
            >
              <ArrowLeft size={16} aria-hidden />
              {labels.back}
            </Button>
            <Button id="next-page" kind="primary" autoFocus onClick={() => go(page + 1, 'next')}>
              {labels.next}
              <ArrowRight size={14} aria-hidden />
            </Button>
          </>
        ) : (
          <Button
            id="finish-onboarding"
            kind="primary"
            autoFocus
            isBusy={isFinishing}
            onClick={finish}
          >
            {labels.finish}
          </Button>
        )}
      </footer>
    </section>
  );
}

function FeaturePage({ feature, page }: { feature: OnboardingFeature; page: number }) {
  const { eyebrow, title, description, emphasis } = feature;
  return (
    <div className="grid animate-appear min-[650px]:grid-cols-[1fr_1fr]">
      <div className="flex flex-col justify-center px-8 pt-8 pb-6 min-[650px]:pb-12">
        <p className="mb-2 text-small font-medium text-accent">{eyebrow}</p>
        <h2 className="text-[1.6rem] leading-tight font-semibold">
          {title.map((line) => (
            <span key={line} className="block">
              {line}
            </span>
          ))}
        </h2>
        <p className="mt-4 text-muted">{description}</p>
        {emphasis && <p className="mt-3 font-medium">{emphasis}</p>}
      </div>
      <FeaturePicture page={page} />
    </div>
  );
}

interface ProgressProps {
  labels: OnboardingLabels;
  page: number;
  total: number;
}

function Progress({ labels, page, total }: ProgressProps) {
  const text = labels.progress
    .replace('{step}', String(page + 1))
    .replace('{total}', String(total));
  return (
    <div role="img" aria-label={text} className="mr-auto flex gap-1.5">
      {Array.from({ length: total }, (_, index) => (
        <span
          key={index}
          className={classNames(
            'h-1.5 rounded-full transition-all',
            index === page ? 'w-5 bg-accent' : 'w-1.5 bg-line-strong',
          )}
        />
      ))}
    </div>
  );
}
