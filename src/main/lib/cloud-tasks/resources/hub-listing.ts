import * as z from 'zod';
import { serializeCloudResource } from '#shared/cloud-tasks/resource-selections.ts';
import {
  type CloudResourceItem,
  type CloudResourceKey,
  type CloudResourceKind,
  cloudResourceKinds,
  type CloudResourceSource,
} from '#shared/cloud-tasks/resources.ts';
import {
  connectorCardSchema,
  type HubInstall,
  hubInstallListSchema,
  hubResourceIdSchema,
} from '#shared/skill-hub/connector-records.ts';
import { hubResourceSegments } from '#shared/skill-hub/paths.ts';
import {
  type CloudResourceContext,
  requestCloudResource,
  sourceError,
  visibility,
} from './skill-hub.ts';

interface Resource {
  key: CloudResourceKey;
  invocationName: string;
  label: string;
}

const maxLabel = 256;
const maxDescription = 2000;
const pageSize = 200;
/** The hub shows more only in its market. */
const maxPages = 10;

const text = z.string().nullish().catch(undefined);

/** A skill or an expert kit. */
const packageSchema = z.looseObject({
  id: hubResourceIdSchema,
  name: text,
  name_cn: text,
  display_name: text,
  display_name_cn: text,
  description: text,
  description_cn: text,
});

const pageSchema = z.looseObject({
  items: z.array(z.unknown()),
  pagination: z.looseObject({ max_page: z.int().min(0) }).optional(),
});

/** Returns the text form of a key. Equal keys have the same one. */
export function cloudResourceKey({ kind, id }: CloudResourceKey): string {
  return JSON.stringify([kind, id]);
}

/** Describes a resource of which nothing is known but its names. */
export function item(
  resource: Resource,
  description = '',
  installed: CloudResourceItem['installed'] = 'unknown',
  enabled: CloudResourceItem['enabled'] = 'unknown',
): Omit<CloudResourceItem, 'canMention' | 'source'> {
  const { key, invocationName, label } = resource;
  const serialized = serializeCloudResource({ kind: key.kind, invocationName, label });
  return {
    key,
    invocationName,
    label: label.slice(0, maxLabel),
    description: description.slice(0, maxDescription),
    serialized: serialized ?? 'unavailable',
    installed,
    enabled,
    authorized: 'unknown',
    enterpriseAllowed: 'unknown',
    selectability: 'unknown',
    reason: serialized === undefined ? 'protocol' : 'unavailable',
  };
}

/** Lists what the hub offers. A kind that cannot be read does not hide the others. */
export async function listHubResources(
  context: CloudResourceContext,
  generation: number,
  language: Language,
): Promise<{
  items: CloudResourceItem[];
  sources: Record<CloudResourceKind, CloudResourceSource>;
}> {
  // Without the installs, the resources can still be mentioned.
  const installs = requestCloudResource(context, 'installs').then(
    (answer) => hubInstallListSchema.parse(answer).items,
    () => undefined,
  );
  const results = await Promise.all(
    cloudResourceKinds.map(async (kind) => {
      try {
        const list = kind === 'connector' ? listConnectors : listPackages(kind);
        const items = await list(context, language, await installs);
        return { kind, items, source: { status: 'ready', generation } as const };
      } catch (error) {
        return { kind, items: [], source: sourceError(error) };
      }
    }),
  );
  return {
    items: results.flatMap(({ items }) => items),
    sources: Object.fromEntries(results.map(({ kind, source }) => [kind, source])) as Record<
      CloudResourceKind,
      CloudResourceSource
    >,
  };
}

type Language = 'en' | 'zh';

type List = (
  context: CloudResourceContext,
  language: Language,
  installs: HubInstall[] | undefined,
) => Promise<CloudResourceItem[]>;

/** What a list says about one resource. */
interface Listed extends Resource {
  description: string | null | undefined;
  /** Set for a connector that a task can use. */
  requiredConnectorKey?: string;
}

function listPackages(kind: 'skill' | 'expert_kit'): List {
  return async (context, language, installs) => {
    const packages = await readAll(context, kind, packageSchema);
    return packages.map((one) => {
      const { id, description, description_cn } = one;
      const listed = {
        key: { kind, id },
        invocationName: id,
        label:
          select(language, one.display_name ?? one.name, one.display_name_cn ?? one.name_cn) ?? id,
        description: select(language, description, description_cn),
      };
      return toItem(listed, installs, context.configuration);
    });
  };
}

const listConnectors: List = async (context, language, installs) => {
  const isVisible = visibility(context);
  const connectors = await readAll(context, 'connector', connectorCardSchema);
  return connectors.flatMap((one) => {
    const { id, server_key: serverKey, display_name: name, display_name_cn: nameCn } = one;
    const names = [id, serverKey, name, nameCn, ...Object.values(one.display_name_i18n ?? {})];
    if (!isVisible(names)) return [];
    const listed = {
      key: { kind: 'connector' as const, id },
      invocationName: serverKey,
      label: select(language, name, nameCn) ?? serverKey,
      description: select(language, one.description, one.description_cn),
      ...(one.works_in_background !== false && { requiredConnectorKey: serverKey }),
    };
    return toItem(listed, installs, context.configuration);
  });
};

function select(
  language: Language,
  english: string | null | undefined,
  chinese: string | null | undefined,
): string | undefined {
  return (language === 'zh' ? (chinese ?? english) : english) ?? undefined;
}

function toItem(
  listed: Listed,
  installs: HubInstall[] | undefined,
  configuration: CloudResourceContext['configuration'],
): CloudResourceItem {
  const { key, description, requiredConnectorKey } = listed;
  const install = installs?.find(
    (one) => one.resource_type === key.kind && one.resource_id === key.id,
  );
  const isEnabled = install !== undefined && install.enabled !== false;
  const { reason, ...known } = item(
    listed,
    description ?? undefined,
    install ? 'yes' : 'unknown',
    installs ? (isEnabled ? 'yes' : 'no') : 'unknown',
  );
  const { policy } = configuration!;
  // A connector that nobody prepares would be missing when the task calls it.
  const isPrepared =
    key.kind !== 'connector' ||
    (requiredConnectorKey !== undefined &&
      policy.connectorPreparationContract === 'required-connectors-v1');
  const canMention =
    reason !== 'protocol' &&
    isPrepared &&
    policy.resourceMentionContract === 'resource-mentions-v1';
  const status = install?.connector_auth?.connection_status;
  const { serialized } = known;
  return {
    ...known,
    authorized: status ? (status === 'connected' ? 'yes' : 'no') : 'unknown',
    enterpriseAllowed: 'yes',
    selectability: canMention ? 'yes' : 'no',
    canMention,
    source: key.kind,
    ...(canMention
      ? { selection: { serialized, ...(requiredConnectorKey && { requiredConnectorKey }) } }
      : { reason }),
  };
}

/** Leaves out the items that are invalid. */
async function readAll<Item>(
  context: CloudResourceContext,
  kind: CloudResourceKind,
  schema: z.ZodType<Item>,
): Promise<Item[]> {
  const client = context.configuration?.policy.connectorClients;
  const items: Item[] = [];
  for (let page = 1, last = 1; page <= Math.min(last, maxPages); page += 1) {
    const params = { page, limit: pageSize, ...(kind === 'connector' && { client }) };
    const answer = pageSchema.parse(
      await requestCloudResource(context, hubResourceSegments[kind], params),
    );
    items.push(...answer.items.flatMap((one) => schema.safeParse(one).data ?? []));
    last = answer.pagination?.max_page ?? 1;
  }
  return items;
}
