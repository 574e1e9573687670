import { useSuspenseQuery } from '@tanstack/react-query';
import { useSetAtom } from 'jotai';
import { Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { modelApiFormats } from '#shared/model-api/model-api-format.ts';
import type { SavedCustomModel } from '#shared/models/custom-models.ts';
import { CustomModelDeleteDialog } from './custom-model-delete-dialog.tsx';
import { modelDialogAtom } from './model-dialog-host.tsx';
import { useDeleteModel } from './use-custom-models.ts';

/** Lists the user's own models, with buttons to edit and remove them. */
export function CustomModelList() {
  const models = useSuspenseQuery(useRpc().customModels.list.queryOptions()).data;
  if (models.length === 0) return null;
  return (
    <List label={t('customModels.title')}>
      {models.map((saved) => (
        <CustomModelRow key={saved.key} saved={saved} />
      ))}
    </List>
  );
}

function CustomModelRow({ saved }: { saved: SavedCustomModel }) {
  const { key, model: modelName, address, format } = saved;
  const openDialog = useSetAtom(modelDialogAtom);
  const [isConfirming, setIsConfirming] = useState(false);
  const remove = useDeleteModel();
  const close = (): void => setIsConfirming(false);
  return (
    <ListRow title={modelName} text={`${address} · ${modelApiFormats[format].name}`}>
      <div className="flex gap-1">
        <IconButton
          icon={Pencil}
          label={t('customModels.edit', { modelName })}
          onClick={() => openDialog({ saved })}
        />
        <IconButton
          icon={Trash2}
          label={t('customModels.remove', { modelName })}
          onClick={() => setIsConfirming(true)}
        />
      </div>
      <CustomModelDeleteDialog
        open={isConfirming}
        modelName={modelName}
        onConfirm={() => remove.mutate({ key }, { onSettled: close })}
        onClose={close}
      />
    </ListRow>
  );
}
