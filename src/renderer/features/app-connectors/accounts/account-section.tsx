import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import {
  type AccountService,
  describeAccountStatus,
  useAccountStatus,
} from './use-account-connector.ts';

/** Lists the services at which the agent can use the user's account. */
export default function AccountSection() {
  return (
    <div className="mt-8">
      <List label={t('accountConnectors.group')}>
        <AccountRow service="google" id="google" />
        <AccountRow service="microsoft" id="ms365" />
      </List>
    </div>
  );
}

function AccountRow({ service, id }: { service: AccountService; id: 'google' | 'ms365' }) {
  const { status } = useAccountStatus(service);
  if (status?.isVisible === false) return null;
  const { tone, text } = status ? describeAccountStatus(status) : {};
  return (
    <ListRow
      title={t(`connector.builtin.${id}`)}
      text={t(`connector.builtin.${id}.text`)}
      onOpen={() => mainNavigation.navigate({ type: 'connectors', detail: id })}
    >
      {tone && <Status tone={tone}>{text}</Status>}
    </ListRow>
  );
}
