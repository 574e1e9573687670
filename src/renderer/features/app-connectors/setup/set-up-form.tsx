import type { ComponentProps } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Step, Steps } from '#renderer/platform/design/steps.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ForItLink } from '#renderer/platform/workbench/for-it-link.tsx';
import type { CheckedValue } from './client-check.ts';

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
      <div className="mb-4">
        <ForItLink />
      </div>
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

interface PastedFieldProps {
  label: string;
  type?: 'password';
  value: string;
  found: CheckedValue;
  /** True once the user has tried to save. */
  isChecked: boolean;
  onChange: (value: string) => void;
}

/** A field for a value that the user copies from the provider's page. */
export function PastedField({ found, isChecked, onChange, ...field }: PastedFieldProps) {
  return (
    <TextField
      {...field}
      autoComplete="off"
      spellCheck={false}
      error={isChecked && found.error ? t(found.error) : undefined}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}
