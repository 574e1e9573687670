import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Hand, ScanSearch, ShieldOff } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { QuietMenu } from './quiet-menu.tsx';

const icons = { request_approval: Hand, auto_review: ScanSearch, full_access: ShieldOff };

type OfferedMode = keyof typeof icons;

/** Who decides what the agent may do. It holds for all tasks. */
export function PermissionMenu() {
  const { agent } = useRpc();
  const queryClient = useQueryClient();
  const current = useQuery(agent.getMode.queryOptions());
  const change = useMutation({
    ...agent.setMode.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(agent.getMode.queryFilter()),
  });
  if (!current.data) return null;
  const { mode, disabledModes = [] } = current.data;
  const shown = asOffered(mode);
  const offered = (Object.keys(icons) as OfferedMode[]).filter(
    (each) => !disabledModes.includes(each),
  );
  return (
    <QuietMenu
      isShort
      label={t('composer.permission')}
      value={t(`composer.permission.${shown}`)}
      icon={icons[shown]}
      entries={offered.map((each) => ({
        icon: icons[each],
        label: t(`composer.permission.${each}`),
        description: t(`composer.permission.${each}.text`),
        isChecked: each === shown,
        onSelect: () => change.mutate({ mode: each }),
      }))}
    />
  );
}

/** With a sandbox, asking first is also held by it; to people it is the same. */
function asOffered(mode: PermissionMode): OfferedMode {
  return mode === 'restricted_access' ? 'request_approval' : mode;
}
