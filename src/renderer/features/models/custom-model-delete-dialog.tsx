import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface CustomModelDeleteDialogProps {
  open: boolean;
  modelName: string;
  /** The dialog stays open until the caller closes it. */
  onConfirm: () => void;
  onClose: () => void;
}

export function CustomModelDeleteDialog(props: CustomModelDeleteDialogProps) {
  const { open, modelName, onConfirm, onClose } = props;
  if (!open) return null;
  return (
    <ConfirmDialog
      question={{
        title: t('customModels.delete.title'),
        text: t('customModels.delete.description', { modelName }),
        action: t('customModels.delete.confirm'),
        cancel: t('customModels.delete.cancel'),
        isDangerous: true,
        answer: (isAgreed) => (isAgreed ? onConfirm() : onClose()),
      }}
      onOutsideClick={onClose}
    />
  );
}
