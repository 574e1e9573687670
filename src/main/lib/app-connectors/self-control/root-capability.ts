import {
  type CapabilityContext,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import type { CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { Translator } from '#shared/locale/translate.ts';

/** The key that lists all others. */
export const rootKey = 'nuvikwork';

/** Registers the list of what agents can read and change. */
export function registerRootCapabilities(
  context: CapabilityContext,
  registry: Pick<CapabilityRegistry, 'list'>,
  t: Translator,
): void {
  context.register({
    pattern: rootKey,
    kind: 'resource',
    supportedActions: ['query'],
    title: 'devizovev-connector.root.title',
    description: 'devizovev-connector.root.desc',
    owner: 'root',
    domain: 'resources',
    visibility: { agentVisible: true },
    docs: { examples: [{ action: 'query', description: '查询可以读取和更改的内容' }] },
    runtime: {
      handle: ({ action }) =>
        action === 'query' ? succeed(undefined, listKeys(registry, t)) : unsupportedAction(action),
    },
  });
}

function listKeys(registry: Pick<CapabilityRegistry, 'list'>, t: Translator) {
  return registry
    .list()
    .filter(({ pattern }) => pattern !== rootKey)
    .map(({ pattern: key, description, agentHint: params, supportedActions }) => ({
      key,
      about: t(description),
      actions: supportedActions.join(', '),
      ...(params !== undefined && { params }),
    }));
}
