import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import type { OnboardingLabels } from './copy.ts';
import type { ReadingMode } from './onboarding-pages.tsx';

interface ReadingSetupProps {
  labels: OnboardingLabels;
  value: ReadingMode;
  onChange: (mode: ReadingMode) => void;
}

/** Asks whether conversations put the result first or show every step. */
export function ReadingSetup({ labels, value, onChange }: ReadingSetupProps) {
  return (
    <div
      id="reading-setup"
      className="mx-auto flex max-w-lg animate-appear flex-col justify-center px-8 py-10 min-[650px]:min-h-80"
    >
      <h2 className="mb-5 text-[1.4rem] leading-tight font-semibold">{labels.startTitle}</h2>
      <RadioList
        label={labels.startTitle}
        value={value}
        choices={[
          { value: 'efficient', title: labels.efficient, text: labels.efficientText },
          { value: 'comfortable', title: labels.comfortable, text: labels.comfortableText },
        ]}
        onChange={onChange}
      />
      <p className="mt-4 text-small text-muted">{labels.readingText}</p>
    </div>
  );
}
