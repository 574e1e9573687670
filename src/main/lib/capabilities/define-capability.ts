import type {
  CapabilityAction,
  CapabilityDescriptor,
  CapabilityNavigation,
  CapabilityRequest,
  CapabilityResult,
} from './capability.ts';
import { unsupportedAction } from './capability.ts';

export type ActionHandler = (
  request: CapabilityRequest,
) => Promise<CapabilityResult> | CapabilityResult;

interface Definition extends Omit<
  CapabilityDescriptor,
  'kind' | 'supportedActions' | 'visibility' | 'docs' | 'runtime'
> {
  actions: Partial<Record<CapabilityAction, ActionHandler>>;
  /** Describes a typical request for each action, in Chinese. */
  examples: Partial<Record<CapabilityAction, string>>;
}

/** Builds a capability that supports the actions that have a handler. */
export function defineCapability({
  actions,
  examples,
  ...definition
}: Definition): CapabilityDescriptor {
  const handlers = new Map<string, ActionHandler>(Object.entries(actions));
  return {
    ...definition,
    kind: 'resource',
    supportedActions: Object.keys(actions) as CapabilityAction[],
    visibility: { agentVisible: true },
    docs: {
      examples: Object.entries(examples).map(([action, description]) => ({
        action: action as CapabilityAction,
        description,
      })),
    },
    runtime: {
      handle: (request) =>
        handlers.get(request.action)?.(request) ?? unsupportedAction(request.action),
    },
  };
}

/** Leads to the page on which the user manages the connectors. */
export const connectorsPage: CapabilityNavigation = {
  type: 'main_view',
  mainView: 'connectors',
  breadcrumb: [{ type: 'i18n', key: 'devizovev-connector.connectors.title' }],
};
