import { type ExtensionDefinition, validateExtensionDefinition } from './extension-definition.ts';

let definition: ExtensionDefinition | undefined;

/** With this extension, a host asks a web page whether closing it would lose the user's work. */
export function getBeforeCloseExtension(): ExtensionDefinition {
  definition ??= validateExtensionDefinition('nuvikwork/before-close', 1, {
    check: {
      direction: 'host-to-app',
      paramsSchema: { type: 'object', properties: { reason: { type: 'string' } } },
      resultSchema: {
        type: 'object',
        properties: { confirmationRequired: { type: 'boolean' } },
        required: ['confirmationRequired'],
      },
    },
  });
  return definition;
}

export const BEFORE_CLOSE_EXTENSION = 'nuvikwork/before-close/v1';
export const BEFORE_CLOSE_METHOD = `${BEFORE_CLOSE_EXTENSION}/check`;
