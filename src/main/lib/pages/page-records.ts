import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { type PageCategory, type PageRecord, pageRecordSchema } from '#shared/pages/records.ts';
import { deletionInProgressError, PageServiceError } from './errors.ts';
import { parseAnswer } from './pages-client.ts';

/** The page that a session publishes to. */
export interface PageTarget {
  pageId: string;
  domain: string;
  name: string | undefined;
  resourceKey: string;
  category: PageCategory;
}

interface PagesUsage {
  total: number | undefined;
  quota: number | undefined;
  byMode?: Record<string, number>;
}

const maxNameLength = 80;

export function pageIdOf(sessionId: string): string {
  return `page-${sha256Hex(sessionId).slice(0, 32)}`;
}

/** Returns the domain in lower case, or an empty string if it is not a host name. */
export function normalizePageDomain(domain = ''): string {
  return /^[a-z\d][a-z\d.-]{0,252}$/.exec(domain.trim().toLowerCase())?.[0] ?? '';
}

export function domainOf({ domain, subdomain }: PageRecord): string {
  return normalizePageDomain(domain ?? subdomain);
}

export function normalizePageName(name = '', fallback = '网页'): string {
  const words = name.replaceAll(/[\p{Cc}\p{Cf}\s]+/gu, ' ').trim();
  return Array.from(words).slice(0, maxNameLength).join('') || fallback;
}

export function isBeingDeleted({ status, state }: PageRecord): boolean {
  return [status, state].some((value) => value?.trim().toLowerCase() === 'deleting');
}

export function unwrapPageList(body: unknown): PageRecord[] {
  const items = isRecord(body) ? (body.pages ?? body.items ?? body.list) : body;
  return parseAnswer(z.array(pageRecordSchema.refine(domainOf)), items, 'page list');
}

export function pageTargetFromResponse(
  page: PageRecord,
  fallbackPageId: string,
  category: PageCategory,
): PageTarget {
  const domain = domainOf(page);
  if (!domain) throw new PageServiceError('Page service did not return a domain', 502);
  if (isBeingDeleted(page)) throw deletionInProgressError();
  if (page.category && page.category !== category) {
    const message = 'The current session already has a page with a different category';
    throw new PageServiceError(message, 409);
  }
  const resourceKey = /^\w[\w.-]{0,199}$/.exec(page.resource_key ?? '')?.[0] ?? domain;
  return { pageId: page.page_id ?? fallbackPageId, domain, name: page.name, resourceKey, category };
}

export function normalizePagesUsage(raw: unknown, modeIds: readonly string[]): PagesUsage {
  const { page_count, page_quota, industry_page_usage: entries } = isRecord(raw) ? raw : {};
  const usage = { total: readCount(page_count), quota: readCount(page_quota) };
  const isUnused = (entries === undefined || entries === null) && usage.total === 0;
  if (!Array.isArray(entries) && !isUnused) return usage;
  const byMode = new Map(modeIds.map((id) => [id, 0]));
  for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
    const count = readCount(entry.page_count);
    const mode = typeof entry.industry === 'string' && entry.industry ? entry.industry : 'standard';
    if (count !== undefined) byMode.set(mode, count);
  }
  return { ...usage, byMode: Object.fromEntries(byMode) };
}

function readCount(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 ? value : undefined;
}
