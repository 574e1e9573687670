import type { QueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, use, useMemo } from 'react';
import type { SpaceRequest } from '#renderer/platform/spaces/use-space-request.ts';
import type { SpaceMember } from '#shared/spaces/records.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { createSpaceClient, type SpaceClient } from '../space-client.ts';
import { type AssistantClient, createAssistantClient } from './assistant-client.ts';
import { SpaceConnectorsProvider } from './connectors/connectors-context.tsx';
import type { SpaceConnectors } from './connectors/use-space-connectors.ts';

/** The languages in which the space service describes connectors and skills. */
export type PanelLocale = 'en' | 'zh';

/** What the user may do with a member. Only assistants can be configured. */
interface MemberPermissions {
  openSettings: boolean;
  editProfile: boolean;
  manageCapabilities: boolean;
  manageConnectors: boolean;
}

export interface PanelMember extends SpaceMember {
  rawStatus?: string;
  permissions: MemberPermissions;
}

/** What the screen that shows the panel knows of the space. */
export interface HostSpace extends Partial<PanelOperations> {
  id: string;
  scope: SpaceScope;
}

interface PanelOperations extends Pick<SpaceClient, 'create' | 'getStatistics' | 'getCredits'> {
  listMembers: (spaceId: string, signal?: AbortSignal) => Promise<PanelMember[]>;
  /** Lists the space's assistants. */
  listAssistants: (signal?: AbortSignal) => ReturnType<AssistantClient['list']>;
  changeAssistant: (
    changes: Parameters<AssistantClient['change']>[1],
  ) => ReturnType<AssistantClient['change']>;
}

interface PanelContextValue {
  identityKey: string;
  locale: PanelLocale;
  queryClient: QueryClient;
  client: AssistantClient;
  space: PanelOperations & HostSpace;
  connectors?: SpaceConnectors;
}

const PanelContext = createContext<PanelContextValue | undefined>(undefined);

interface TeamAssistantPanelProps {
  /** A change of identity starts the panel anew. */
  identityKey: string;
  locale?: string;
  queryClient: QueryClient;
  request: SpaceRequest;
  /** Its operations replace those of the panel. */
  space: HostSpace;
  /** Set where assistants can have connectors. */
  connectors?: SpaceConnectors;
  children: ReactNode;
}

/** Gives the views of a space's assistants their clients and permissions. */
export function TeamAssistantPanel(props: TeamAssistantPanelProps) {
  return <PanelProvider key={props.identityKey} {...props} />;
}

function PanelProvider(props: TeamAssistantPanelProps) {
  const { identityKey, queryClient, request, space, connectors, children } = props;
  const locale = normalizePanelLocale(props.locale);
  const value = useMemo((): PanelContextValue => {
    const client = createAssistantClient(request, space.scope);
    const spaces = createSpaceClient(request, space.scope);
    return {
      identityKey,
      locale,
      queryClient,
      client,
      space: { ...createOperations(client, spaces, space.id), ...space },
      connectors,
    };
  }, [identityKey, locale, queryClient, request, space, connectors]);
  return (
    <PanelContext value={value}>
      {connectors ? (
        <SpaceConnectorsProvider connectors={connectors} queryClient={queryClient} locale={locale}>
          {children}
        </SpaceConnectorsProvider>
      ) : (
        children
      )}
    </PanelContext>
  );
}

export function useTeamAssistantPanel(): PanelContextValue {
  const value = use(PanelContext);
  if (!value) throw new Error('This is drawn outside of the panel of assistants');
  return value;
}

function createOperations(
  client: AssistantClient,
  { create, getStatistics, getCredits, listMembers }: SpaceClient,
  id: string,
): PanelOperations {
  return {
    create,
    getStatistics,
    getCredits,
    async listMembers(spaceId, signal) {
      const members = await listMembers(spaceId, signal);
      const ids = members.map((member) => member.id);
      const configurable = await client.getConfigurableIds(spaceId, ids, signal);
      return members.map((member) => {
        const { raw_status: rawStatus } = member;
        const isAllowed = rawStatus === undefined && configurable.includes(member.id);
        const permissions = {
          openSettings: isAllowed,
          editProfile: isAllowed,
          manageCapabilities: isAllowed,
          manageConnectors: isAllowed,
        };
        return { ...member, rawStatus, permissions };
      });
    },
    listAssistants: (signal) => client.list(id, signal),
    changeAssistant: (changes) => client.change(id, changes),
  };
}

export function normalizePanelLocale(locale = 'zh'): PanelLocale {
  return /^zh\b/i.test(locale) ? 'zh' : 'en';
}
