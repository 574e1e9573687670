import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { OfferedWorkbench } from '#shared/workbenches/records.ts';

/** An offer as it is kept between the starts of the application. */
export interface CachedWorkbench extends OfferedWorkbench {
  /** The https origins that the package may show signed in. */
  allowedOrigins: string[];
}

/** An offer with what its installation needs. */
export interface FreshWorkbench extends CachedWorkbench {
  downloadUrl: string;
  sha256?: string;
  md5?: string;
}

const optionalTexts = [
  'nameZh',
  'descriptionZh',
  'author',
  'authorZh',
  'iconUrl',
  'coverUrl',
] as const;

export interface RemotePage {
  items: FreshWorkbench[];
  currentPage: number;
  lastPage: number;
}

/** Says that the market's answer does not have the agreed form. */
export class WorkbenchMarketContractError extends CodedError {
  constructor(message: string) {
    super('WORKBENCH_MARKET_FAILED', { message });
  }
}

/** Reads one page of the market's answer. Single invalid offers are left out. */
export function normalizeRemotePage(data: unknown, requestedPage: number): RemotePage {
  if (!isRecord(data)) {
    throw new WorkbenchMarketContractError('Workbench marketplace response is not an object');
  }
  if (data.enabled === false)
    return { items: [], currentPage: requestedPage, lastPage: requestedPage };
  const { workbenches } = data;
  if (!Array.isArray(workbenches)) {
    throw new WorkbenchMarketContractError(
      'Workbench marketplace response has no workbenches array',
    );
  }
  const offered = workbenches.filter((item) => !isRecord(item) || item.enabled !== false);
  const items = offered.map(normalizeFreshWorkbench).filter((item) => item !== null);
  if (offered.length > 0 && items.length === 0) {
    throw new WorkbenchMarketContractError(
      'Workbench marketplace response has no valid workbenches',
    );
  }
  const page = [data.page, data.pages, data.pagination].find(isRecord) ?? {};
  const currentPage = readPositive(page.current_page) ?? requestedPage;
  return { items, currentPage, lastPage: Math.max(currentPage, readPositive(page.last_page) ?? 0) };
}

/** Copies an offer without its address and digests, for the cache and for pages. */
export function stripInstallCredentials(item: CachedWorkbench): CachedWorkbench {
  const { id, name, description, version, allowedOrigins, isOfficial } = item;
  return {
    id,
    name,
    description,
    version,
    allowedOrigins: [...allowedOrigins],
    isOfficial,
    installable: false,
    ...readOptional({ ...item }),
  };
}

export function normalizeCachedWorkbench(value: unknown): CachedWorkbench | null {
  if (!isRecord(value) || !Array.isArray(value.allowedOrigins)) return null;
  const { id, name, version, description, allowedOrigins, isOfficial } = value;
  if (!isText(id) || !isText(name) || !isText(version)) return null;
  return {
    id,
    name,
    version,
    description: typeof description === 'string' ? description : '',
    allowedOrigins: allowedOrigins.filter((origin) => typeof origin === 'string'),
    isOfficial: isOfficial === true,
    installable: false,
    ...readOptional(value),
  };
}

/** Without an address and a digest, an offer is shown but cannot be installed. */
function normalizeFreshWorkbench(value: unknown): FreshWorkbench | null {
  if (!isRecord(value)) return null;
  const { allowedOrigins = [], downloadUrl, sha256, md5 } = value;
  const item = normalizeCachedWorkbench({ ...value, allowedOrigins });
  if (!item) return null;
  const digests = { ...(isText(sha256) && { sha256 }), ...(isText(md5) && { md5 }) };
  const installable = isText(downloadUrl) && Object.keys(digests).length > 0;
  return { ...item, installable, downloadUrl: isText(downloadUrl) ? downloadUrl : '', ...digests };
}

function readOptional(value: Record<string, unknown>): Partial<CachedWorkbench> {
  const texts = optionalTexts.filter((name) => typeof value[name] === 'string');
  const { fileSize } = value;
  return {
    ...Object.fromEntries(texts.map((name) => [name, value[name]])),
    ...(typeof fileSize === 'number' && { fileSize }),
  };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function readPositive(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : undefined;
}
