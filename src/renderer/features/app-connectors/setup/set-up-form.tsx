import { ExternalLink } from 'lucide-react';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { openExternal } from '#renderer/platform/desktop/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';

export interface SetUpStep {
  text: string;
  /** A page that opens in the user's own browser. */
  link?: { label: string; url: string };
  children?: ReactNode;
}

interface SetUpFormProps {
  /** The last one holds the fields. */
  steps: readonly SetUpStep[];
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
      <Card className="px-4 py-4">
        <ol className="flex flex-col gap-5">
          {steps.map(({ text, link, children }, index) => (
            <li key={text} className="flex gap-3">
              <span
                aria-hidden
                className="flex size-6 shrink-0 items-center justify-center rounded-full bg-sunken text-small font-medium"
              >
                {index + 1}
              </span>
              <div className="flex min-w-0 flex-1 flex-col items-start gap-2 pt-0.5">
                <p className="max-w-prose">{text}</p>
                {link && (
                  <Button
                    size="small"
                    icon={ExternalLink}
                    onClick={() => void openExternal(link.url)}
                  >
                    {link.label}
                  </Button>
                )}
                {children}
              </div>
            </li>
          ))}
        </ol>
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
