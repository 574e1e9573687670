import { useQuery } from '@tanstack/react-query';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { GoogleSubConnectorId } from '#shared/app-connectors/google-tools.ts';
import {
  enterpriseOnlySubConnectorIds,
  type Microsoft365SubConnectorId,
} from '#shared/app-connectors/microsoft-365-tools.ts';
import {
  type AccountService,
  type AccountStatus,
  useAccountChange,
} from './use-account-connector.ts';

interface PartsGroupProps {
  service: AccountService;
  /** The service's name. */
  name: string;
  status: AccountStatus;
}

/** Says what the agent may do with each part of the account. The switches appear once the user has signed in. */
export function PartsGroup({ service, name, status }: PartsGroupProps) {
  const { enabled, authState, orgMode, subConnectors } = status;
  const { accountConnectors, mcp } = useRpc();
  /** Windows has the icons of the parts' own applications. */
  const icons: Partial<Record<string, string>> | undefined = useQuery({
    ...mcp.getMicrosoftConnectorIcons.queryOptions(),
    enabled: service === 'microsoft',
  }).data;
  const enable = useAccountChange(accountConnectors.setEnabled.mutationOptions());
  const isSignedIn = authState === 'connected';
  const isOn = enable.isPending ? enable.variables.isEnabled : enabled;
  const use = t('accountConnectors.use', { service: name });
  const parts = subConnectors.filter(
    ({ id }) => orgMode || !enterpriseOnlySubConnectorIds.has(id as Microsoft365SubConnectorId),
  );
  return (
    <SettingsGroup title={t('accountConnectors.parts')}>
      {isSignedIn && (
        <SettingsRow title={use} text={t('accountConnectors.use.text')}>
          <Switch
            label={use}
            isOn={isOn}
            isDisabled={enable.isPending}
            onChange={(isEnabled) => enable.mutate({ service, isEnabled })}
          />
        </SettingsRow>
      )}
      {parts.map((part) => (
        <PartRow
          key={part.id}
          service={service}
          part={part}
          icon={icons?.[part.id]}
          isShown={isSignedIn}
          isUsable={isOn}
        />
      ))}
    </SettingsGroup>
  );
}

interface PartRowProps {
  service: AccountService;
  part: AccountStatus['subConnectors'][number];
  /** A data URL. */
  icon?: string;
  /** Whether there is a switch. */
  isShown: boolean;
  isUsable: boolean;
}

function PartRow({ service, part, icon, isShown, isUsable }: PartRowProps) {
  const { accountConnectors } = useRpc();
  const change = useAccountChange(accountConnectors.setSubConnector.mutationOptions());
  const id = part.id as GoogleSubConnectorId | Microsoft365SubConnectorId;
  const title = t(`accountConnectors.part.${id}`);
  return (
    <SettingsRow title={title} text={t(`accountConnectors.part.${id}.text`)}>
      {icon && <Picture src={icon} alt="" className="size-6" />}
      {isShown && (
        <Switch
          label={title}
          isOn={change.isPending ? change.variables.isEnabled : part.enabled}
          isDisabled={!isUsable}
          onChange={(isEnabled) => change.mutate({ service, id, isEnabled })}
        />
      )}
    </SettingsRow>
  );
}
