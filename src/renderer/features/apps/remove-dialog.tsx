import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface RemoveDialogProps {
  name: string;
  onRemove: (removeData: boolean) => void;
  onClose: () => void;
}

/** Asks whether to remove an application, and what becomes of its data. */
export function RemoveDialog({ name, onRemove, onClose }: RemoveDialogProps) {
  const [data, setData] = useState<'keep' | 'delete'>('keep');
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('apps.remove.title', { name })}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button kind="danger" onClick={() => onRemove(data === 'delete')}>
            {t('apps.remove.action')}
          </Button>
        </>
      }
    >
      <p className="mb-2">{t('apps.remove.data')}</p>
      <RadioList
        label={t('apps.remove.data')}
        value={data}
        onChange={setData}
        choices={(['keep', 'delete'] as const).map((value) => ({
          value,
          title: t(`apps.remove.data.${value}`),
          text: t(`apps.remove.data.${value}.text`),
        }))}
      />
    </Dialog>
  );
}
