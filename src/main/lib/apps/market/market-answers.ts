import { appCompatibilityReason } from '#shared/apps/compatibility.ts';
import type { MarketAppItem, MarketMetadata } from '#shared/apps/market.ts';
import type { AppRelease, AppReleaseResult, MarketItem, ReleaseReason } from './market-ports.ts';

/** Returns an application of the marketplace as pages list it. */
export function toMarketItem(item: MarketAppItem, sourceId: string): MarketItem {
  const { appId, name, summary, iconUrl, publisher, categoryIds } = item;
  const { presentation, displayVersion, sizeBytes, availability } = item;
  const compatibilityReason = appCompatibilityReason(availability.reasonCode);
  return {
    type: 'app',
    id: appId,
    sourceId,
    name,
    summary,
    ...(iconUrl !== null && { iconUrl }),
    publisher: { name: publisher.name },
    categoryIds: [...categoryIds],
    fields: {
      ...(presentation && { presentation }),
      ...(displayVersion !== null && { version: displayVersion }),
      ...(displayVersion !== null && sizeBytes !== undefined && { sizeBytes }),
      availability: { ...availability, ...(compatibilityReason && { compatibilityReason }) },
    },
  };
}

export function toReleaseResult(result: MarketMetadata): AppReleaseResult {
  const { appId, status, reasonCode, compatibilityCode, baselineEvidence } = result;
  const compatibilityReason =
    appCompatibilityReason(compatibilityCode) ?? appCompatibilityReason(reasonCode);
  const common = { appId, ...(baselineEvidence && { baselineEvidence }) };
  if (status === 'available' && !result.release) {
    return { ...common, status: 'unavailable', reason: 'invalid-response' };
  }
  return {
    ...common,
    status,
    ...(status !== 'available' && { reason: mapReasonCode(reasonCode) }),
    ...(compatibilityReason && { compatibilityReason }),
    ...(result.release && { release: toRelease(result.release) }),
  };
}

function toRelease(release: NonNullable<MarketMetadata['release']>): AppRelease {
  const { packageUrl: _packageUrl, notes, ...facts } = release;
  return { ...facts, ...(typeof notes === 'string' && { notes }) };
}

const reasons: Readonly<Record<string, ReleaseReason>> = {
  NOT_FOUND: 'not-found',
  NO_RELEASE: 'no-release',
  PLATFORM_UNSUPPORTED: 'app-incompatible',
  TARGET_UNAVAILABLE: 'app-incompatible',
  RUNTIME_INCOMPATIBLE: 'app-incompatible',
  BASELINE_UNVERIFIED: 'source-unverified',
  SOURCE_UNAVAILABLE: 'source-unavailable',
};

function mapReasonCode(code: string | null | undefined): ReleaseReason {
  return (Object.hasOwn(reasons, code ?? '') && reasons[code ?? '']) || 'invalid-response';
}
