import { isRecord } from '#shared/json.ts';
import { PublicSkillClientError } from './submission-errors.ts';

type RecordContext = PublicSkillClientError['context'];

/** A skill of the user as the public market describes it. */
export interface MarketSkillDetail {
  id?: string;
  name?: string;
  version?: string;
  packageStatus?: string;
  displayName?: string;
  author?: string;
  authorName?: string;
  description?: string;
}

export function parseSkillDetail(raw: unknown): MarketSkillDetail {
  const read = createReader(raw, 'my_skill');
  return {
    id: read('id'),
    name: read('name'),
    version: read('version'),
    packageStatus: read('package_status'),
    displayName: read('name_cn'),
    author: read('author'),
    authorName: read('author_name'),
    description: read('description'),
  };
}

export interface ListingPreview {
  displayName?: string;
  author?: string;
  description?: string;
  categoryCode?: string;
}

export function parseListingPreview(raw: unknown): ListingPreview {
  const context = 'public_listing_preview';
  const read = createReader(raw, context);
  const category = isRecord(raw) ? raw.category : undefined;
  if (category !== undefined && !isRecord(category)) throw new PublicSkillClientError(context);
  return {
    displayName: read('display_name'),
    author: read('author'),
    description: read('description'),
    categoryCode: category && createReader(category, context)('code'),
  };
}

/** Returns a function that reads optional texts. It throws for any other value. */
function createReader(raw: unknown, context: RecordContext): (key: string) => string | undefined {
  if (!isRecord(raw)) throw new PublicSkillClientError(context);
  return (key) => {
    const value = raw[key];
    if (value === undefined || value === null) return undefined;
    if (typeof value !== 'string') throw new PublicSkillClientError(context);
    return value.trim() || undefined;
  };
}
