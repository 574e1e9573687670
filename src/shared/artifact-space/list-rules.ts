import {
  type ArtifactItem,
  isExternalArtifact,
  isFileArtifact,
  type ListRequest,
  type ListRequestInput,
  listRequestSchema,
  type PageState,
} from './records.ts';

type SortRequest = Pick<ListRequestInput, 'sort' | 'sortBy' | 'sortOrder'>;

const sortFields = {
  updatedAt: 'updated_at',
  lastOpenedAt: 'last_accessed_at',
  createdAt: 'created_at',
  size: 'size',
} as const;

export function resolveArtifactSort({ sort, sortBy, sortOrder }: SortRequest) {
  const isRecent = sort === 'recent' || sort === 'recentAscending';
  const isAscending = !sortBy && (sort === 'oldest' || sort === 'recentAscending');
  return {
    sort_by: sortFields[sortBy ?? (isRecent ? 'lastOpenedAt' : 'updatedAt')],
    sort_order: sortOrder ?? (isAscending ? ('asc' as const) : ('desc' as const)),
  };
}

/** Orders artifacts as both the service and the local index do, so that their lists can be merged. */
export function compareArtifacts(
  a: ArtifactItem,
  b: ArtifactItem,
  sortOrRequest: ListRequest['sort'] | SortRequest,
): number {
  const { sort_by: field, sort_order: order } = resolveArtifactSort(
    typeof sortOrRequest === 'string' ? { sort: sortOrRequest } : sortOrRequest,
  );
  if (field === 'size' && isFileArtifact(a) !== isFileArtifact(b))
    return isFileArtifact(a) ? -1 : 1;
  const keyOf = (item: ArtifactItem): number => {
    if (field === 'size' && isFileArtifact(item)) return item.size;
    if (field === 'created_at') return timeOf(item.createdAt);
    return timeOf((field === 'last_accessed_at' && item.lastOpenedAt) || item.updatedAt);
  };
  const difference =
    keyOf(a) - keyOf(b) ||
    (field === 'size' ? 0 : timeOf(a.updatedAt) - timeOf(b.updatedAt)) ||
    compareText(a.resourceId, b.resourceId) ||
    compareText(a.resourceType, b.resourceType);
  return order === 'asc' ? difference : -difference;
}

export function matchesArtifactRequest(artifact: ArtifactItem, input: ListRequestInput): boolean {
  const request = listRequestSchema.parse(input);
  return (
    (request.categories.length === 0 || request.categories.includes(artifact.category)) &&
    (request.tab !== 'favorites' || artifact.favorite) &&
    artifact.name.toLocaleLowerCase().includes(request.query.toLocaleLowerCase()) &&
    (!request.filesOnly || isFileArtifact(artifact)) &&
    (request.includePageApps || artifact.resourceType !== 'page_app') &&
    (request.includeExternal || !isExternalArtifact(artifact))
  );
}

export function getArtifactPagePolicy(page: PageState) {
  const state = (page.state ?? page.status ?? '').trim().toLowerCase();
  const deleting = state === 'deleting' || state === 'deletion_delayed';
  const governed = page.banned === true || state === 'banned' || state === 'disabled';
  const canDelete = !governed && ['init', 'deployed', 'error', 'failed'].includes(state);
  const needsOffline = canDelete && state === 'deployed' && !page.paused;
  return { deleting, governed, canDelete, needsOffline, canSelect: !deleting && !governed };
}

export function getArtifactPagePolicyForArtifact({ pageState }: ArtifactItem) {
  return getArtifactPagePolicy(pageState ?? {});
}

function timeOf(date: string): number {
  return Date.parse(date) || 0;
}

function compareText(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
