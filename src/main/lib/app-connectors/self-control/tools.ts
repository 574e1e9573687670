import type { Tool } from '@modelcontextprotocol/client';
import { noSubject, type ToolDescription } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { RESULT_VIEW_URI, selfControlTools } from '#shared/app-connectors/self-control-tools.ts';

const params = {
  type: 'object',
  description: 'What the action needs. The result of a query says which values it takes.',
} as const;

/** The agents' tools. Their descriptions are part of every conversation, so they are short. */
export const tools: Tool[] = [
  {
    name: selfControlTools.query,
    title: 'Read the application',
    description:
      "Reads this application's own settings, connectors, tasks, plugins and usage. Without a key it lists everything that can be read or changed.",
    inputSchema: {
      type: 'object',
      properties: {
        key: {
          type: 'string',
          description: 'A dotted key from the list, for example "nuvikwork.settings.preferences".',
        },
        params,
      },
    },
    annotations: { readOnlyHint: true, openWorldHint: false },
  },
  {
    name: selfControlTools.action,
    title: 'Change the application',
    description:
      'Changes a setting of this application, or opens one of its pages. Switch the theme with key "nuvikwork.settings.preferences", action "update" and params {"themeBrightness": "dark"}. Query a key first if you do not know what it supports. If the user refuses, do not try again.',
    inputSchema: {
      type: 'object',
      properties: {
        key: { type: 'string', description: 'As the query tool lists it' },
        action: {
          type: 'string',
          description: 'Such as "open" or "update"',
        },
        params,
      },
      required: ['key', 'action'],
    },
    annotations: { readOnlyHint: false, openWorldHint: false },
    _meta: { ui: { resourceUri: RESULT_VIEW_URI } },
  },
];

export const toolDescriptions: Record<string, ToolDescription> = {
  [selfControlTools.query]: { title: 'readApp', icon: 'settings', subject: noSubject },
  [selfControlTools.action]: {
    title: ({ action }) => (action === 'open' ? 'showAppPage' : 'changeApp'),
    icon: 'settings',
    subject: noSubject,
  },
};
