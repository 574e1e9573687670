import { ENGINE_CAPABILITY_IDS, type EngineSession } from './engine-session.ts';

export const ACP_DIRECTORIES_METHOD = '_nuvikwork/directories/add';

type DirectorySession = Pick<EngineSession, 'isReusable' | 'capabilities' | 'addDirectories'>;

interface LiveEngineSessions<Scope> {
  getEngineSession(subChatId: string): DirectorySession | undefined;
  getActiveEngineSessionScope(subChatId: string): Scope | undefined;
}

type DirectoryUpdateResult<Scope> =
  | { status: 'applied'; directories: string[]; scope: Scope }
  | { status: 'next-turn'; reason: 'missing-session' | 'unsupported' | 'replaced' };

export function canAddDirectories({ capabilities }: DirectorySession): boolean {
  return (capabilities?.effective ?? []).some(
    ({ id, support }) => id === ENGINE_CAPABILITY_IDS.addDirectories && support === 'native',
  );
}

/** Adds directories to a conversation's live session. "next-turn" means that they apply once it is reopened. */
export async function addEngineSessionDirectories<Scope>(
  subChatId: string,
  directories: readonly string[],
  host: LiveEngineSessions<Scope>,
): Promise<DirectoryUpdateResult<Scope>> {
  const session = host.getEngineSession(subChatId);
  const scope = host.getActiveEngineSessionScope(subChatId);
  if (!session?.isReusable || scope === undefined) {
    return { status: 'next-turn', reason: 'missing-session' };
  }
  if (!session.addDirectories || !canAddDirectories(session)) {
    return { status: 'next-turn', reason: 'unsupported' };
  }
  const added = await session.addDirectories(directories);
  const isCurrent = host.getEngineSession(subChatId) === session && session.isReusable;
  return isCurrent
    ? { status: 'applied', directories: added, scope }
    : { status: 'next-turn', reason: 'replaced' };
}
