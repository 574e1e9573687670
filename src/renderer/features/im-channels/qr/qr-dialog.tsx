import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { QrPanel, type QrPanelProps, type QrState } from './qr-panel.tsx';

interface QrDialogProps extends QrPanelProps {
  description?: string;
  onClose: () => void;
  /** Lets the user enter the credentials instead. */
  onEnterByHand?: () => void;
  /** Settings below the code. */
  settings?: ReactNode;
}

const finalStates: readonly QrState[] = ['confirmed', 'connected', 'success'];

/** A dialog in which scanning a code is all that the user has to do. */
export function QrDialog(props: QrDialogProps) {
  const { description, onClose, onEnterByHand, settings, ...panel } = props;
  const isDone = finalStates.includes(panel.state);
  return (
    <Dialog
      isOpen
      title={panel.appName}
      description={isDone ? undefined : description}
      onClose={onClose}
      footer={
        <>
          {onEnterByHand && !isDone && (
            <Button kind="quiet" className="mr-auto" onClick={onEnterByHand}>
              {t('channels.way.manual')}
            </Button>
          )}
          <Button onClick={onClose}>{t('common.close')}</Button>
        </>
      }
    >
      <QrPanel {...panel} />
      {settings && !isDone && <div className="mt-4">{settings}</div>}
    </Dialog>
  );
}
