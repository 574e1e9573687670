import { Plug, SearchX } from 'lucide-react';
import { Suspense, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { ParametersDialog } from '#renderer/platform/connectors/parameters-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { CommandLineSection } from '../command-line/command-line-section.tsx';
import { isInstalled } from '../command-line/use-command-line-tools.ts';
import { BuiltinSection } from '../builtin/builtin-section.tsx';
import {
  SubmissionDialog,
  useConnectorSubmissionSuccessDialog,
} from '../enterprise/submission-dialog.tsx';
import { ConnectorDialog } from '../form/connector-dialog.tsx';
import { PellumSection } from '../import/pellum-section.tsx';
import { GuidedSetupDialog } from '../parameters/guided-setup-dialog.tsx';
import ComputerUseSection from './computer-use-section.tsx';
import { ConnectorCard, type ConnectorCardHandlers } from './connector-card.tsx';
import { ConnectorListSkeleton } from './connector-status.tsx';
import { HostedConnectors } from './hosted-connectors.tsx';
import { useConnectorConfirmDialogs } from './use-connector-confirm-dialogs.tsx';
import { useHostedConnectors } from './use-hosted-connectors.ts';

interface InstalledTabProps {
  connectors?: readonly ConnectorState[];
  tools: readonly CommandLineTool[];
  error?: unknown;
  /** In lower case. Empty without a search. */
  query: string;
  /** The connector that the user has just added. */
  addedName?: string;
  /** Whether the user may offer connectors to their organisation. */
  canSubmit: boolean;
  onBrowse?: () => void;
  onOpenBuiltin: (connectorId: string) => void;
}

type OpenDialog = { kind: 'edit' | 'parameters' | 'guided' | 'submit'; connector: ConnectorState };

/** The list may be longer than the window. */
function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}

/** Lists the user's connectors and what the application brings itself. */
export function InstalledTab(props: InstalledTabProps) {
  const { connectors, tools, error, query, addedName, canSubmit, onBrowse, onOpenBuiltin } = props;
  const { mcp } = useRpc();
  const [opened, setOpened] = useState<OpenDialog>();
  const hosted = useHostedConnectors(query);
  const { dialogs, checkConflict, diagnose } = useConnectorConfirmDialogs();
  const success = useConnectorSubmissionSuccessDialog();
  const close = (): void => setOpened(undefined);

  /** A connector with an API key must be tested before it is saved, so its key has a form of its own. */
  const edit = async (connector: ConnectorState): Promise<void> => {
    const config = await mcp.getCustomMcpEditConfig
      .query({ serverName: connector.name })
      .catch(() => undefined);
    setOpened({ kind: config?._customApiKey ? 'parameters' : 'edit', connector });
  };
  const handlers: ConnectorCardHandlers = {
    onEdit: (connector) => void edit(connector),
    onSetUp: (connector) => setOpened({ kind: findSetupDialog(connector), connector }),
    onDiagnose: diagnose,
    onSwitchedOn: checkConflict,
    ...(canSubmit && { onSubmit: (connector) => setOpened({ kind: 'submit', connector }) }),
  };
  if (error) return <ErrorState error={error} />;
  if (!connectors) return <ConnectorListSkeleton />;
  const found = connectors.filter((connector) => matchesSearch(connector, query));
  const hasTools = tools.some((tool) => query || isInstalled(tool));
  const isEmpty = found.length === 0 && hosted.length === 0 && !hasTools;
  return (
    <>
      {isEmpty && query && <EmptyState icon={SearchX} title={t('market.noMatch')} />}
      {isEmpty && !query && (
        <EmptyState icon={Plug} title={t('connectors.none')} text={t('connectors.none.text')}>
          {onBrowse && (
            <Button kind="primary" onClick={onBrowse}>
              {t('connectors.browse')}
            </Button>
          )}
        </EmptyState>
      )}
      <ul className="flex flex-col gap-2 empty:hidden">
        {found.map((connector) => (
          <li key={connector.connectorId} ref={connector.name === addedName ? reveal : undefined}>
            <ConnectorCard connector={connector} handlers={handlers} />
          </li>
        ))}
      </ul>
      <HostedConnectors query={query} />
      <PellumSection installedNames={connectors.map(({ name }) => name)} />
      {contributionRegistry.list('connectorSections').map(({ id, component: Section }) => (
        <Suspense key={id} fallback={null}>
          <Section />
        </Suspense>
      ))}
      <BuiltinSection onOpen={onOpenBuiltin} />
      <CommandLineSection tools={tools} />
      <ComputerUseSection />
      {opened?.kind === 'edit' && <ConnectorDialog connector={opened.connector} onClose={close} />}
      {opened?.kind === 'parameters' && (
        <ParametersDialog connector={opened.connector} onClose={close} />
      )}
      {opened?.kind === 'guided' && (
        <GuidedSetupDialog connector={opened.connector} onClose={close} />
      )}
      {opened?.kind === 'submit' && (
        <SubmissionDialog
          connector={opened.connector}
          onClose={close}
          onSubmitted={() => {
            close();
            success.show();
          }}
        />
      )}
      {success.dialog}
      {dialogs}
    </>
  );
}

/** A connector without a command or a URL gets them from what the provider's page shows. */
function findSetupDialog({ config, source }: ConnectorState): OpenDialog['kind'] {
  if (config.type === 'stdio' && !config.command) return 'guided';
  return source === 'custom' ? 'edit' : 'parameters';
}

export function matchesSearch(
  { name, displayName, description = '' }: ConnectorState,
  query: string,
): boolean {
  return `${name}\n${displayName}\n${description}`.toLowerCase().includes(query);
}
