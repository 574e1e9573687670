import type { ComponentProps } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { Step, Steps } from '#renderer/platform/design/steps.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ForItLink } from '#renderer/platform/workbench/for-it-link.tsx';

interface SetUpFormProps {
  /** The last one holds the fields. */
  steps: readonly ComponentProps<typeof Step>[];
  isBusy: boolean;
  onSubmit: () => void;
  onCancel?: () => void;
}

/** Renders numbered steps that end with the values to save. */
export function SetUpForm({ steps, isBusy, onSubmit, onCancel }: SetUpFormProps) {
  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        if (isBusy) return;
        flushSync(onSubmit);
        event.currentTarget.querySelector<HTMLElement>('[aria-invalid=true]')?.focus();
      }}
    >
      <ForItLink />
      <Card className="px-4 py-4">
        <Steps>
          {steps.map((step) => (
            <Step key={step.text} {...step} />
          ))}
        </Steps>
        <div className="mt-5 flex flex-wrap gap-2 pl-9">
          <Button type="submit" kind="primary" isBusy={isBusy}>
            {t('accountConnectors.setUp.save')}
          </Button>
          {onCancel && <Button onClick={onCancel}>{t('common.cancel')}</Button>}
        </div>
      </Card>
    </form>
  );
}
