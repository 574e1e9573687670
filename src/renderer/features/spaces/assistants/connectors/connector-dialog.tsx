import { CircleArrowOutUpRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  findMissingParameters,
  ParameterFields,
  toFilledValues,
} from '#renderer/platform/connectors/parameter-fields.tsx';
import { SpaceConnectorAuthorization } from '#renderer/platform/connectors/space-authorization.ts';
import { useSpaceKey } from '../../use-spaces.ts';
import { type PanelLocale, useTeamAssistantPanel } from '../panel-context.tsx';
import { describeConnector, type SpaceConnector } from './connector-records.ts';
import { useConnectorsContext } from './connectors-context.tsx';

interface ConnectorDialogProps {
  connector: SpaceConnector;
  locale: PanelLocale;
  onClose: () => void;
}

/** Gives a space's assistant access to the user's account with a connector, or takes it away. */
export function ConnectorDialog({ connector, locale, onClose }: ConnectorDialogProps) {
  const { connectors } = useConnectorsContext();
  const { run, reload, authorization, isBusy, errorStatus } = useConnectorAuthorization();
  const { id, name, origin, install_id: installId, access, parameters = [] } = connector;
  const [values, setValues] = useState<Record<string, string>>({});
  const [isChecked, setIsChecked] = useState(false);
  const signIn = (): void =>
    run(async (signal) => {
      const start = await connectors.startAuthorization(installId, signal);
      await authorization.authorizeSpaceConnector(installId, start, signal);
    });
  const saveKey = (): void => {
    setIsChecked(true);
    if (findMissingParameters(parameters, values, []).length > 0) return;
    run(async (signal) => {
      await connectors.savePersonalKey(id, origin, toFilledValues(values), signal);
      await reload();
    });
  };
  const disconnect = (): void =>
    run(async (signal) => {
      await connectors.revoke(installId, signal);
      await reload();
    });
  return (
    <Dialog
      isOpen
      title={name}
      description={describeConnector(connector, locale)}
      onClose={onClose}
      footer={
        connector.is_connected ? (
          <Button isBusy={isBusy} onClick={disconnect}>
            {t('spaces.connectors.disconnect')}
          </Button>
        ) : (
          <Button
            kind="primary"
            icon={access === 'oauth' ? CircleArrowOutUpRight : undefined}
            isBusy={isBusy}
            onClick={access === 'personal_key' ? saveKey : signIn}
          >
            {t('spaces.connectors.connect')}
          </Button>
        )
      }
    >
      {!connector.is_connected && access === 'personal_key' && (
        <div className="flex flex-col gap-4">
          <ParameterFields
            parameters={parameters}
            values={values}
            isChecked={isChecked}
            onChange={setValues}
          />
        </div>
      )}
      {errorStatus !== undefined && (
        <p role="alert" className="pt-3 text-danger">
          {t(errorStatus === 409 ? 'spaces.connectors.changed' : 'spaces.connectors.failed')}
        </p>
      )}
    </Dialog>
  );
}

/** Runs one action at a time on the panel's connectors. It ends when the dialog closes. */
function useConnectorAuthorization() {
  const { connectors, queryClient } = useConnectorsContext();
  const { space } = useTeamAssistantPanel();
  const queryKey = [...useSpaceKey(space.id), 'connectors'];
  const [state, setState] = useState<{ isBusy: boolean; errorStatus?: number }>({ isBusy: false });
  const reload = () => queryClient.invalidateQueries({ queryKey });
  const [authorization] = useState(
    () =>
      new SpaceConnectorAuthorization({
        authorizeOAuth: (session, options) => connectors.authorizeOAuth(session, options),
        completeMarketConnectorAuthorization: connectors.completeMarketConnectorAuthorization,
        // The list stays where it is while it is read again, because this dialog belongs to one of its rows.
        panel: { reset: () => void queryClient.cancelQueries({ queryKey }), reload },
        onChanged: setState,
      }),
  );
  useEffect(() => () => authorization.abort(), [authorization]);
  const run = (action: (signal: AbortSignal) => Promise<void>): void =>
    void authorization.runConnectorAuthorizationAction(action);
  return { run, reload, authorization, ...state };
}
