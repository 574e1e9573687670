import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { WorkbenchAccess, WorkbenchFile } from '#shared/workbenches/records.ts';
import { confirm } from '../design/confirm.tsx';
import { joinNames } from '../locale/format.ts';
import { t } from '../locale/t.ts';

/** Says what a workbench may reach, in one text for each kind of access. */
export function describeWorkbenchAccess({ servers, apiPaths }: WorkbenchAccess): string[] {
  const texts: string[] = [];
  if (servers.includes('*')) texts.push(t('workbenchMarket.file.allServers'));
  else if (servers.length > 0)
    texts.push(t('workbenchMarket.file.servers', { names: joinNames(servers) }));
  if (apiPaths.length > 0)
    texts.push(t('workbenchMarket.file.account', { names: joinNames(apiPaths) }));
  return texts;
}

/** Another question would take the place of the one that the user is reading. */
const questions = new KeyedMutex();

/**
 * Asks the user about a workbench of the market that may reach anything new. Resolves to whether it may be installed.
 * `isCurrent` tells whether the user who wants it is still signed in.
 */
export async function confirmWorkbenchAccess(
  name: string,
  { access, installedVersion, installedAccess }: WorkbenchFile,
  isCurrent: () => boolean,
): Promise<boolean> {
  if (!reachesMore(access, installedAccess)) return true;
  const isUpdate = installedVersion !== undefined;
  const question = {
    title: t(isUpdate ? 'workbenchMarket.updateTitle' : 'workbenchMarket.file.title', { name }),
    text: describeWorkbenchAccess(access).join('\n'),
    action: t(isUpdate ? 'market.update' : 'market.install'),
    // The download may end while the user does something else.
    isUnexpected: true,
  };
  return questions.run('', async () => isCurrent() && confirm(question));
}

function reachesMore(
  { servers, apiPaths }: WorkbenchAccess,
  known: WorkbenchAccess = { servers: [], apiPaths: [] },
): boolean {
  const isKnownServer = (name: string): boolean =>
    known.servers.includes('*') || known.servers.includes(name);
  const isKnownPath = (path: string): boolean => known.apiPaths.includes(path);
  return !servers.every(isKnownServer) || !apiPaths.every(isKnownPath);
}
