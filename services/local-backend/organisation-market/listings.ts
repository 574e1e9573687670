import { isRecord } from '#shared/json.ts';
import connectorsFile from '../connector-market/connectors.json' with { type: 'json' };
import { toHubConnector } from '../connector-market/hub-connector.ts';
import { connectorListSchema } from '../connector-market/listed-connector.ts';
import type { Call } from '../core/call.ts';
import { toPluginItem, toSkillItem } from '../extension-market/hub-items.ts';
import type { MarketPackage, PackageKind } from '../extension-market/package-store.ts';
import type { StoredSubmission } from './market-state.ts';

type Fields = Record<string, unknown>;

const { connectors: knownConnectors } = connectorListSchema.parse(connectorsFile);

/** Describes a package as the organisation's market lists it. */
export function toMarketItem(one: MarketPackage): Fields {
  const item: Fields = one.kind === 'skills' ? toSkillItem(one) : toPluginItem(one);
  const category = isRecord(item.category) ? item.category.code : undefined;
  return {
    item_id: one.id,
    name: item.name,
    display_name: item.name_cn ?? item.display_name_cn ?? item.name,
    display_name_en: item.display_name ?? item.name,
    description: item.description_cn ?? item.description,
    description_en: item.description,
    version: item.version,
    category_id: category,
    ...(one.kind === 'plugins' && {
      contains: {
        skill: item.skill_count,
        command: item.command_count,
        connector: item.connector_count,
      },
    }),
  };
}

/** Returns the connectors that an organisation offers: known ones, and those that members have submitted. */
export function listConnectors(
  keys: readonly string[],
  submissions: readonly StoredSubmission[],
): Fields[] {
  const known = keys.flatMap((key) => {
    const listed = knownConnectors.find((connector) => connector.key === key);
    if (!listed || 'tool' in listed.server) return [];
    const { detail, installConfig } = toHubConnector(listed, { code: listed.category });
    return {
      connector_id: key,
      connector_name: detail.display_name,
      connector_name_cn: detail.display_name_cn,
      connector_kind: detail.connector_kind,
      description: detail.description,
      description_cn: detail.description_cn,
      category: listed.category,
      provider_name: detail.provider_name,
      config: installConfig.config,
    };
  });
  const submitted = submissions
    .filter(({ type, status }) => type === 'connector' && status === 'approved')
    .map((submission) => ({
      connector_id: submission.server_key,
      connector_name: submission.display_name,
      connector_name_cn: submission.display_name_cn,
      connector_kind: 'mcp',
      description: submission.description,
      config: {
        servers: [
          {
            server_key: submission.server_key,
            url: submission.url,
            protocol: submission.transport,
            auth_type: submission.auth_type,
          },
        ],
      },
    }));
  return [...known, ...submitted];
}

/** Returns the manifest entry of a package that the organisation requires. */
export function toManifestEntry(one: MarketPackage): Fields {
  const { display_name_en: name, version } = toMarketItem(one);
  return {
    resource_type: one.kind === 'skills' ? 'skill' : 'expert_kit',
    resource_origin: 'enterprise_market',
    resource_id: one.id,
    source_market_item_id: one.id,
    resolved_revision_id: one.sha256.slice(0, 16),
    target_version: version,
    content_hash: one.sha256,
    display_name: name,
  };
}

export function toConnectorManifestEntry(connector: Fields): Fields {
  const { connector_id: id, connector_name: name } = connector;
  return {
    resource_type: 'connector',
    resource_origin: 'enterprise_market',
    resource_id: id,
    source_market_item_id: id,
    target_version: '1',
    content_hash: String(id),
    display_name: name,
  };
}

/** Returns one page of the entries that match the request's keyword. */
export function selectPage(entries: readonly Fields[], { url }: Pick<Call, 'url'>) {
  const keyword = (url.searchParams.get('keyword') ?? '').trim().toLowerCase();
  const read = (name: string, fallback: number): number =>
    Math.max(1, Number(url.searchParams.get(`pagination.${name}`)) || fallback);
  const page = read('current_page', 1);
  const size = read('page_size', 50);
  const matching = entries.filter((entry) =>
    Object.values(entry)
      .filter((value) => typeof value === 'string')
      .join('\n')
      .toLowerCase()
      .includes(keyword),
  );
  return {
    items: matching.slice((page - 1) * size, page * size),
    page: {
      current_page: page,
      page_size: size,
      total_size: matching.length,
      last_page: Math.max(1, Math.ceil(matching.length / size)),
    },
  };
}

export function isPackageKind(kind: string | undefined): kind is PackageKind {
  return kind === 'skills' || kind === 'plugins';
}
