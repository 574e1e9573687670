import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';

const offeredModes = ['request_approval', 'auto_review', 'full_access'] as const;

type OfferedMode = (typeof offeredModes)[number];

export default function PermissionsPage() {
  const { agent } = useRpc();
  const queryClient = useQueryClient();
  const current = useQuery(agent.getMode.queryOptions());
  const change = useMutation({
    ...agent.setMode.mutationOptions(),
    onSuccess: (state) => {
      queryClient.setQueryData(agent.getMode.queryKey(), state);
    },
  });
  if (!current.data) return <SkeletonLines label={t('design.loading')} />;

  const { mode, fallbackFrom, disabledModes = [], unavailableModes } = current.data;
  const unusable: readonly PermissionMode[] = [...disabledModes, ...unavailableModes];
  return (
    <>
      <p className="mb-3 text-muted">{t('settings.permissions.text')}</p>
      {fallbackFrom && (
        <p className="mb-3 rounded-card bg-warning-soft px-4 py-3 text-warning">
          {t('settings.permissions.fallback', {
            mode: t(`composer.permission.${asOffered(fallbackFrom)}`),
          })}
        </p>
      )}
      <RadioList
        label={t('settings.permissions')}
        value={asOffered(mode)}
        choices={offeredModes
          .filter((each) => !unusable.includes(each))
          .map((each) => ({
            value: each,
            title: t(`composer.permission.${each}`),
            text: t(`settings.permissions.${each}`),
          }))}
        onChange={(next) => change.mutate({ mode: next })}
      />
    </>
  );
}

/** With a sandbox, asking first is also held by it; to people it is the same. */
function asOffered(mode: PermissionMode): OfferedMode {
  return mode === 'restricted_access' ? 'request_approval' : mode;
}
