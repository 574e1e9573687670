import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';

export const knowledgeBasePath = '/knowledge-base';

export interface KnowledgeBaseRoute {
  notebookId: string | null;
  featured: boolean;
  sourceId: string | null;
}

const featuredPrefix = 'featured:';

/** Parses a path such as "/knowledge-base/featured/n1?sourceId=s1". */
export function parseKnowledgeBaseRoute(address: string): KnowledgeBaseRoute {
  const [given = '', query = ''] = address.split('?', 2);
  const path = given.replace(/(?<!\/)\/+$/, '') || '/';
  const sourceId = new URLSearchParams(query).get('sourceId');
  if (path === knowledgeBasePath) return { notebookId: null, featured: false, sourceId };
  if (!path.startsWith(`${knowledgeBasePath}/`)) {
    return { notebookId: null, featured: false, sourceId: null };
  }
  const [first = null, second = null] = path
    .slice(knowledgeBasePath.length)
    .split('/')
    .filter(Boolean)
    // A malformed escape is taken literally.
    .map((segment) => decodePercent(segment) ?? segment);
  return first === 'featured'
    ? { notebookId: second, featured: true, sourceId }
    : { notebookId: first, featured: false, sourceId };
}

/** Returns the view that a route stands for. */
export function toKnowledgeBaseView(route: KnowledgeBaseRoute): MainView<'knowledge-bases'> {
  const { notebookId, featured, sourceId } = route;
  if (notebookId === null) return { type: 'knowledge-bases' };
  return {
    type: 'knowledge-bases',
    notebook: (featured ? featuredPrefix : '') + notebookId,
    ...(sourceId !== null && { sourceId }),
  };
}

/** Splits the navigation id of a notebook. */
export function parseNavigationId(id: string): { notebookId: string; featured: boolean } {
  const featured = id.startsWith(featuredPrefix);
  return { notebookId: featured ? id.slice(featuredPrefix.length) : id, featured };
}

export function toKnowledgeBasePath({
  notebookId,
  featured,
  sourceId,
}: KnowledgeBaseRoute): string {
  if (notebookId === null) return knowledgeBasePath;
  const segments = [...(featured ? ['featured'] : []), encodeURIComponent(notebookId)];
  const query = sourceId === null ? '' : `?${new URLSearchParams({ sourceId })}`;
  return `${[knowledgeBasePath, ...segments].join('/')}${query}`;
}
