import type { CategoryLogger } from '#shared/logger.ts';
import type { Notebook } from '#shared/knowledge-bases/records.ts';
import type { NotebookClient } from '../notebook-client/notebook-client.ts';

export const notebookPageSize = 100;
export const maxNotebookPages = 50;

export interface NotebookList {
  notebooks: Notebook[];
  /** False if the service holds more notebooks than were read. */
  isComplete: boolean;
}

interface Page {
  notebooks: Notebook[];
  /** The number of entries, which can be higher than that of the notebooks. */
  size: number;
  total: number | undefined;
}

/** Returns the user's own notebooks in an organisation, or their personal ones. */
export function readOwnedNotebooks(
  client: Pick<NotebookClient, 'listNotebooks'>,
  orgId: string | undefined,
  log: CategoryLogger,
): Promise<NotebookList> {
  return readPages('owned', log, async (page) => {
    const answer = await client.listNotebooks({ page, pageSize: notebookPageSize, orgId });
    const notebooks = answer.notebooks ?? [];
    return { notebooks, size: notebooks.length, total: answer.totalSize ?? answer.total };
  });
}

/** Returns the notebooks that others share with the user. */
export function readSharedNotebooks(
  client: Pick<NotebookClient, 'listSharedNotebooks'>,
  log: CategoryLogger,
): Promise<NotebookList> {
  return readPages('shared', log, async (page) => {
    const answer = await client.listSharedNotebooks({ page, pageSize: notebookPageSize });
    const entries = answer.notebooks ?? [];
    const notebooks = entries.flatMap(({ notebook }) => notebook ?? []);
    return { notebooks, size: entries.length, total: answer.totalSize };
  });
}

/** Reads until a page is not full or the total is reached. Without a total, only a short page ends the list. */
async function readPages(
  kind: 'owned' | 'shared',
  log: CategoryLogger,
  readPage: (page: number) => Promise<Page>,
): Promise<NotebookList> {
  const notebooks: Notebook[] = [];
  let received = 0;
  let total: number | undefined;
  for (let page = 1; page <= maxNotebookPages; page++) {
    const current = await readPage(page);
    notebooks.push(...current.notebooks);
    received += current.size;
    total = current.total;
    const isLast = total !== undefined && notebooks.length >= total;
    if (current.size < notebookPageSize || isLast) {
      // A service with smaller pages than the requested ones holds more.
      return { notebooks, isComplete: total === undefined || received >= total };
    }
  }
  log.warn(`KB sync hit page upper bound for ${kind} notebooks`, {
    fetched: notebooks.length,
    total: total ?? notebooks.length,
  });
  return { notebooks, isComplete: false };
}
