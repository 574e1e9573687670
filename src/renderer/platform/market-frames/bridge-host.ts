import type { QueryClient } from '@tanstack/react-query';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SkillBridgeErrorLocalizer } from '#shared/market-bridge/skill-errors.ts';
import type { ConnectorOpenIntent } from '#shared/mcp/connector-bridge/open-intent.ts';
import type { MarketEvent } from '#shared/tracking-events/markets.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

/** A skill that a colleague has shared and that the framed page shall install. */
export interface PendingShare {
  shareId: string;
  installToken: string;
}

/** What the methods of market pages need of the workbench. Values are read anew for each request. */
export interface BridgeHost {
  rpc: Pick<RpcApi, 'auth' | 'marketplace' | 'mcp' | 'plugins' | 'skills'>;
  queryClient: QueryClient;
  log: CategoryLogger;
  language: () => string;
  localizeSkillError: SkillBridgeErrorLocalizer;
  track: (event: MarketEvent) => void;
  /** Opens a new task with the text in its message box. */
  openNewTask: (text: string) => void;
  openConnector: (intent: ConnectorOpenIntent) => void;
  /** Asks the user before a web page adds or changes a program that runs on this computer. */
  confirmProgram: (program: { serverName: string; command: string }) => Promise<boolean>;
  /** Changes the tab of the skill center, and opens a skill there. */
  navigateSkillCenter?: (target: { tab: 'all' | 'user'; detailSkillId?: string }) => void;
  pendingShare?: () => PendingShare | undefined;
  /** Ends the delivery of a shared skill. */
  finishShareDelivery?: () => void;
  /** Called after a page has changed connectors. */
  onConnectorsChanged?: () => void;
}
