import {
  type CapabilityContext,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';

/** Lets agents open the feedback dialog. They can only fill it in: the user reads and sends it. */
export function registerFeedbackCapability(registry: CapabilityContext): void {
  registry.register({
    pattern: 'nuvikwork.feedback',
    kind: 'resource',
    supportedActions: ['open'],
    title: 'devizovev-connector.feedback.title',
    description: 'devizovev-connector.feedback.desc',
    owner: 'feedback',
    domain: 'resources',
    navigation: {
      type: 'dialog',
      breadcrumb: [{ type: 'i18n', key: 'devizovev-connector.feedback.title' }],
    },
    visibility: { agentVisible: true },
    docs: { examples: [{ action: 'open', description: '打开反馈窗口并预填内容' }] },
    runtime: {
      handle: ({ action }) =>
        action === 'open' ? succeed('Feedback dialog opened') : unsupportedAction(action),
    },
  });
}
