import { useMutation } from '@tanstack/react-query';
import { Download, KeyRound, RotateCw, SearchCheck } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { findMissingProgram } from '#shared/mcp/missing-program.ts';

interface ConnectorFailureLineProps {
  connector: ConnectorState;
  onReconnect: () => void;
  onDiagnose: () => void;
  /** Shows the keys and settings, if the connector has any. */
  onSetUp?: () => void;
}

interface InstallProgramButtonProps {
  program: string;
  onInstalled: () => void;
}

/** Says why a connector does not work and what the user can do. The server's own words come second. */
export function ConnectorFailureLine(props: ConnectorFailureLineProps) {
  const { connector, onReconnect, onDiagnose, onSetUp } = props;
  const { status, failure } = connector;
  if (['disabled', 'discovering', 'connected', 'needs-setup'].includes(status)) return null;
  if (!failure && status !== 'needs-auth') return null;
  const { name: program, url, isInstallable } = findMissingProgram(failure) ?? {};
  const detail = program ? undefined : readDetail(connector);
  return (
    <div className="selectable px-9 pb-3 text-small wrap-anywhere">
      <p className={status === 'needs-auth' ? 'text-muted' : 'text-danger'}>
        {program ? t('connectors.failure.program', { program }) : describeFailure(connector)}
      </p>
      {detail && <p className="line-clamp-3 font-mono text-muted">{detail}</p>}
      {status === 'failed' && (
        <div className="mt-2 flex flex-wrap gap-2">
          {program && isInstallable && (
            <InstallProgramButton program={program} onInstalled={onReconnect} />
          )}
          {program && url && (
            <Button size="small" icon={Download} onClick={() => void openExternal(url)}>
              {t('connectors.failure.getProgram', { program })}
            </Button>
          )}
          <Button size="small" icon={RotateCw} onClick={onReconnect}>
            {t('connectors.reconnect')}
          </Button>
          {onSetUp && (
            <Button size="small" icon={KeyRound} onClick={onSetUp}>
              {t('connectors.parameters.change')}
            </Button>
          )}
          <Button size="small" kind="quiet" icon={SearchCheck} onClick={onDiagnose}>
            {t('connectors.diagnose')}
          </Button>
        </div>
      )}
    </div>
  );
}

function InstallProgramButton({ program, onInstalled }: InstallProgramButtonProps) {
  const install = useMutation({
    ...useRpc().mcp.installUv.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: onInstalled,
    onError: (error) => toast.error(connectorFailureText(error)),
  });
  return (
    <Button size="small" kind="primary" isBusy={install.isPending} onClick={() => install.mutate()}>
      {t('connectors.failure.installProgram', { program })}
    </Button>
  );
}

function describeFailure({ status, failure, authLoopBlocked }: ConnectorState): string {
  if (status !== 'needs-auth' && failure) return t(`connectors.failure.${failure.code}`);
  return t(authLoopBlocked ? 'connectors.failure.signInAgain' : 'connectors.failure.signIn');
}

/** The text above the detail already says what such a code means, as in "connect ECONNREFUSED 127.0.0.1:80". */
const systemCode = /^(?:[A-Z_]+|(?:connect|getaddrinfo|read|write) E[A-Z_]+\b.*)$/;

/** Returns the server's own words, unless they only say that the user has not signed in. */
function readDetail({ status, failure, authLoopBlocked }: ConnectorState): string | undefined {
  if (!failure || (status === 'needs-auth' && !authLoopBlocked)) return undefined;
  return systemCode.test(failure.message) ? undefined : failure.message;
}
