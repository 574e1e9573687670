import type { ReactNode } from 'react';
import { cutLine } from '#shared/chat-session/show-approval.ts';
import { Button } from '../design/button.tsx';
import { Dialog } from '../design/dialog.tsx';
import { Notice } from '../design/notice.tsx';
import { t } from '../locale/t.ts';

interface InstallPreviewDialogProps {
  title: string;
  description?: string;
  /** Facts such as the author and the version. */
  facts: readonly (string | null | undefined)[];
  /** Says what the package will be able to do, or why to distrust it. */
  warning?: string;
  /** Set if an installed one would be replaced. */
  replaces?: string;
  /** The label of the main button. The default is "Install". */
  action?: string;
  isBusy: boolean;
  error?: string;
  onInstall: () => void;
  onClose: () => void;
  children?: ReactNode;
}

/** In characters. What a package says about itself must not push out what it runs. */
const maxLength = 300;

/** Shows what a package contains, before anything is installed. Its own texts hide nothing here. */
export function InstallPreviewDialog(props: InstallPreviewDialogProps) {
  const { title, description, facts, warning, replaces, isBusy, error, children } = props;
  const { action = t('market.install') } = props;
  return (
    <Dialog
      isOpen
      isUnexpected
      onClose={props.onClose}
      title={cutLine(title, maxLength)}
      description={description && cutLine(description, maxLength)}
      footer={
        <>
          <Button onClick={props.onClose}>{t('common.cancel')}</Button>
          <Button kind="primary" isBusy={isBusy} onClick={props.onInstall}>
            {action}
          </Button>
        </>
      }
    >
      <p className="mb-3 text-small text-muted first-letter:uppercase empty:hidden">
        {cutLine(facts.filter(Boolean).join(' · '), maxLength)}
      </p>
      {children}
      {replaces && <Notice tone="info">{replaces}</Notice>}
      {warning && <Notice tone="warning">{warning}</Notice>}
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
    </Dialog>
  );
}
