import { Download, Palette } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { readArtifactError } from '../actions/results.ts';
import { describeCreationsError, useCreations } from './use-creations.ts';

export function CreationsTab() {
  const creations = useCreations();
  const { list, selected, setSelected, downloading } = creations;
  const remove = async (): Promise<void> => {
    const question = {
      title: t('artifactSpace.removal.title', { count: selected.length }),
      text: t('artifactSpace.removal.cloudWarning'),
      action: t('artifactSpace.remove'),
      isDangerous: true,
    };
    if (await confirm(question)) await creations.deleteCreations(selected);
  };
  return (
    <>
      <div className="mb-3 flex gap-2">
        <Button icon={Palette} onClick={() => creations.openCreativeCanvas('toolbar')}>
          {t('artifactSpace.creations.open')}
        </Button>
        {selected.length > 0 && (
          <Button onClick={() => void remove()}>{t('artifactSpace.remove')}</Button>
        )}
      </div>
      {list.isPending && <SkeletonLines label={t('design.loading')} />}
      {list.isError && (
        <Notice
          tone="warning"
          action={
            <Button size="small" onClick={() => void list.refetch()}>
              {t('common.retry')}
            </Button>
          }
        >
          {describeCreationsError(readArtifactError(list.error))}
        </Notice>
      )}
      {list.data?.items.length === 0 && (
        <EmptyState icon={Palette} title={t('artifactSpace.creations.empty')} />
      )}
      <ul aria-label={t('artifactSpace.tab.creative')} className="min-h-0 overflow-y-auto">
        {list.data?.items.map(({ id, name }) => (
          <li key={id} className="flex h-11 items-center gap-3 border-b border-line">
            <label className="flex min-w-0 flex-1 items-center gap-3">
              <input
                type="checkbox"
                className="size-4 accent-accent"
                checked={selected.includes(id)}
                onChange={({ target }) =>
                  setSelected(
                    target.checked ? [...selected, id] : selected.filter((other) => other !== id),
                  )
                }
              />
              <span className="truncate">{escapeHidden(name)}</span>
            </label>
            <IconButton
              icon={Download}
              label={t('artifactSpace.download')}
              disabled={downloading.includes(id)}
              onClick={() => void creations.downloadCreation(id)}
            />
          </li>
        ))}
      </ul>
    </>
  );
}
