import * as z from 'zod';
import type { PageListItem } from '#main/lib/artifact-space/cloud/page-lookup.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { accessModeOf } from '#shared/pages/access.ts';
import { type PageRecord, pageUrlSchema } from '#shared/pages/records.ts';
import type { Pages } from './create-pages.ts';
import { listPageSize } from './page-directory.ts';
import { findConversationOriginRecords, lookupLocalPageOrigin } from './page-origins.ts';
import { domainOf, isBeingDeleted, normalizePagesUsage, unwrapPageList } from './page-records.ts';
import { pagePath, parseAnswer } from './pages-client.ts';

const maxListRequests = 20;

/** Lists the pages of the current app mode, and how many the account may have. */
export async function listPublishedPages(pages: Pages) {
  const { records, usage } = await readAllPages(pages);
  return { pages: records.map(describePage), usage };
}

/** Lists the deployed pages in the form that the artifact space shows. */
export async function listPagesAsArtifacts(pages: Pages): Promise<PageListItem[]> {
  const { records } = await readAllPages(pages);
  return records.flatMap((page) => {
    const { page_id, state, status, published_at: time } = page;
    if (!page_id || !time) return [];
    const name = page.name ?? domainOf(page);
    const url = pageUrlSchema.safeParse(page.url).data;
    const domain = domainOf(page);
    return { page_id, name, domain, url, state, status, created_at: time, updated_at: time };
  });
}

async function readAllPages({ client, directory }: Pages) {
  const credential = await client.getPublishCredential();
  const records: PageRecord[] = [];
  let body: unknown;
  for (let number = 1; number <= maxListRequests; number += 1) {
    body = await directory.readList(credential, number);
    const batch = unwrapPageList(body);
    records.push(...batch);
    if (batch.length < listPageSize) break;
  }
  const usage = normalizePagesUsage(body, [credential.appModeId]);
  return { records: records.filter((page) => !isBeingDeleted(page)), usage };
}

/** Returns an address at which the owner can open the page, even if it is restricted. */
export async function getOwnerUrl({ client }: Pages, domain: string): Promise<string> {
  const answer = await client.request(pagePath(domain, '/owner-url'));
  return parseAnswer(z.object({ url: pageUrlSchema }), answer, 'page address').url;
}

/**
 * Returns an address that shows the owner a restricted page if the link leads to a page on this computer, and otherwise
 * the link itself. A hosted page asks its visitors to sign in.
 */
export async function resolvePageLink(pages: Pages, link: string): Promise<string> {
  const url = URL.parse(link);
  const domain = /^(.+)\.localhost$/.exec(url?.hostname ?? '')?.[1];
  if (!url || !domain || url.pathname !== '/') return link;
  const ownerUrl = await getOwnerUrl(pages, domain).catch(() => link);
  return URL.parse(ownerUrl)?.origin === url.origin ? ownerUrl : link;
}

function describePage(page: PageRecord) {
  const domain = domainOf(page);
  return {
    domain,
    name: page.name ?? domain,
    url: pageUrlSchema.safeParse(page.url).data,
    publishedAt: z.coerce.date().safeParse(page.published_at).data,
    accessMode: page.sso && accessModeOf(page.sso),
    task: findTask(page),
  };
}

/** Returns the conversation that published the page, if it is on this computer and not in the trash. */
function findTask({ page_id: pageId, work_session_id: workSessionId }: PageRecord) {
  if (!pageId || !workSessionId) return undefined;
  const origin = lookupLocalPageOrigin(pageId, workSessionId);
  if (origin.kind === 'unavailable') return undefined;
  const [found, other] =
    origin.kind === 'local'
      ? [{ chat: getChatRow(origin.chatId), subChatId: origin.subChatId }]
      : findConversationOriginRecords(workSessionId).branches;
  if (!found?.chat || found.chat.deletedAt || other) return undefined;
  return { chatId: found.chat.id, subChatId: found.subChatId };
}
