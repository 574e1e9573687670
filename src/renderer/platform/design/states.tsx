import { CircleAlert, RotateCw, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { failureText, type FailureTexts } from './failure-text.ts';

interface EmptyStateProps {
  icon: LucideIcon;
  title: string;
  /** Tells the user what they can do here. */
  text?: string;
  /** A button for the suggested action. */
  children?: ReactNode;
}

/** Renders the placeholder for a screen or list without content. */
export function EmptyState({ icon: Icon, title, text, children }: EmptyStateProps) {
  return (
    <div className="m-auto flex max-w-sm flex-col items-center gap-1 p-6 text-center text-balance">
      <Icon size={24} className="mb-2 text-faint" aria-hidden />
      <h2 className="font-medium">{title}</h2>
      {text && <p className="text-muted">{text}</p>}
      {children && <div className="mt-4">{children}</div>}
    </div>
  );
}

interface ErrorStateProps {
  error: unknown;
  texts?: FailureTexts;
  onRetry?: () => void;
}

/** Renders a failure to load, with a button to retry. */
export function ErrorState({ error, texts, onRetry }: ErrorStateProps) {
  return (
    <div role="alert" className="m-auto flex max-w-sm flex-col items-center gap-4 p-6 text-center">
      <CircleAlert size={24} className="text-danger" aria-hidden />
      <p>{failureText(error, texts)}</p>
      {onRetry && (
        <Button icon={RotateCw} onClick={onRetry}>
          {t('common.retry')}
        </Button>
      )}
    </div>
  );
}
