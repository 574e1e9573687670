import type { Paging } from '../notebook-page-client.ts';

interface Page {
  currentPage?: number;
  pageSize?: number;
  totalSize?: number;
}

const pageSize = 100;
const maxPages = 50;

/** Reads a list page by page. Returns its items without repetition, in the order of their first appearance. */
export async function fetchAllPages<Answer extends Page, Item extends { id?: string }>(
  readPage: (paging: Paging) => Promise<Answer>,
  readItems: (page: Answer) => readonly Item[],
): Promise<Item[]> {
  const found = new Map<string, Item>();
  let received = 0;
  let page = 1;
  for (let count = 0; count < maxPages; count++) {
    const answer = await readPage({ page, pageSize });
    const items = readItems(answer);
    received += items.length;
    for (const item of items) if (item.id) found.set(item.id, item);
    // Without a total, only a short page ends the list.
    const isComplete = answer.totalSize !== undefined && received >= answer.totalSize;
    if (items.length === 0 || isComplete || items.length < (answer.pageSize ?? pageSize)) break;
    // Some services always answer that this is page 1.
    page = Math.max(page, answer.currentPage ?? page) + 1;
  }
  return [...found.values()];
}
