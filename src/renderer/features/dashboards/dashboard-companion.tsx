import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { ecommerceFlag } from '#shared/industry-editions/ecommerce.ts';
import type { DashboardChange } from '#shared/dashboards/records.ts';

type Props = Pick<PanelTabProps, 'chat' | 'subChatId'>;

/** Opens the dashboards that the agent makes beside its task. Does nothing outside their edition. */
export default function DashboardCompanion({ chat }: Props) {
  return useFeatureFlag(ecommerceFlag) ? <ShownDashboards chatId={chat.id} /> : null;
}

function ShownDashboards({ chatId }: { chatId: string }) {
  const panel = useTaskPanel(chatId);
  useSubscription(
    useRpc().dashboards.onShown,
    { chatId },
    {
      onData: ({ id, name }: DashboardChange) => panel.open({ kind: 'dashboard', id, title: name }),
    },
  );
  return null;
}
