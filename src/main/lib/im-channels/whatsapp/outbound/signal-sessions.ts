import type { CategoryLogger } from '#shared/logger.ts';
import type { WhatsAppAuthFiles } from '../auth/auth-files.ts';
import type { RunAsOwner, WhatsAppAuth } from '../auth/auth-state.ts';
import { resolveLinkedSignalUser } from '../auth/lid-mapping.ts';
import { isGroupJid, isLidJid, parseJid, redactJid } from '../jids.ts';
import type { WhatsAppLibrary, WhatsAppSocket } from '../library/whatsapp-library.ts';

type ResolveAddress = (jid: string) => string;

const sessionFile = /^session-(.+)\.json$/;
const plainSessionId = /^(\d+)\.(\d+)$/;

/**
 * Lists the keys under which sessions with a user's devices can be stored. An id is the user, a dot and the device;
 * the client adds a suffix to users without a phone number.
 */
export async function jidToSignalSessionIds(
  jid: string,
  files: WhatsAppAuthFiles,
  directory: string,
  resolveAddress?: ResolveAddress,
): Promise<string[]> {
  const parts = parseJid(jid);
  if (!parts || isGroupJid(jid)) return [];
  const stored = (await files.list(directory)).flatMap((name) => sessionFile.exec(name)?.[1] ?? []);
  const ids = new Set([`${parts.user}.${parts.device}`]);
  const addSignalSessionIdsForUser = (user: string): void => {
    const [plainUser] = user.split('_');
    for (const id of stored) if (id.split(/[_.]/)[0] === plainUser) ids.add(id);
  };
  addSignalSessionIdsForUser(parts.user);
  const linked = await resolveLinkedSignalUser(files, directory, jid);
  if (linked) {
    ids.add(`${linked}.0`);
    addSignalSessionIdsForUser(linked);
  }
  if (!resolveAddress) return [...ids];
  const otherServer = getOtherServer(jid, parts.server);
  for (const id of Array.from(ids)) {
    const [, user, device] = plainSessionId.exec(id) ?? [];
    if (!user) continue;
    const server = user === parts.user ? parts.server : otherServer;
    const address = tryResolve(resolveAddress, `${user}:${device}@${server}`);
    if (address) {
      ids.add(address);
      addSignalSessionIdsForUser(address.slice(0, address.lastIndexOf('.')));
    }
  }
  return [...ids];
}

interface ClearOptions {
  auth: WhatsAppAuth;
  library: WhatsAppLibrary;
  authDir: string;
  socket: WhatsAppSocket | undefined;
  run: RunAsOwner;
  log: CategoryLogger;
}

/** Deletes the sessions with a user's devices, so that the next message begins new ones. */
export async function clearStaleSignalSessions(
  remoteJid: string,
  { auth, library, authDir, socket, run, log }: ClearOptions,
): Promise<void> {
  const resolveAddress = socket
    ? (jid: string) => String(socket.signalRepository.jidToSignalProtocolAddress(jid))
    : undefined;
  const ids = await run(() =>
    jidToSignalSessionIds(remoteJid, auth.files, authDir, resolveAddress),
  );
  if (ids.length === 0) {
    const data = { remoteJid: redactJid(remoteJid) };
    log.warn('Cannot resolve Signal session id for error 463', data);
    return;
  }
  const { keys } = await auth.loadWhatsAppAuthState(authDir, library, run);
  await keys.set({ session: Object.fromEntries(ids.map((id) => [id, null])) });
  log.info('Cleared stale Signal sessions', { count: ids.length });
}

/** A user has one address on the server for phone numbers and one on that for hidden numbers. */
function getOtherServer(jid: string, server: string): string {
  if (isLidJid(jid)) return server === 'hosted.lid' ? 'hosted' : 's.whatsapp.net';
  return server === 'hosted' ? 'hosted.lid' : 'lid';
}

/** The client refuses devices that it considers impossible. */
function tryResolve(resolveAddress: ResolveAddress, jid: string): string | undefined {
  try {
    return resolveAddress(jid);
  } catch {
    return undefined;
  }
}
