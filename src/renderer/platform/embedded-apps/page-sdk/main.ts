import type { Implementation } from '@modelcontextprotocol/client';
import { config } from 'zod/mini';
import { createPortal } from './portal-page.ts';
import {
  createObjectSchemaValidator,
  createToolSchemaValidator,
  toStandardSchema,
} from './schema-validators.ts';
import { StandardWebConnection } from './standard-web-connection.ts';

// Web pages load this script, which defines the global `NuvikworkStandardWeb`.

// The content security policy of many pages forbids zod's generated code.
config({ jitless: true });

const sdk = {
  /** Returns a connection for this page. `connect` opens it. */
  createConnection: (info: Implementation) => new StandardWebConnection(info),
  createPortal,
  createObjectSchemaValidator,
  createToolSchemaValidator,
  toStandardSchema,
};

export type StandardWebSdk = typeof sdk;

Object.defineProperty(window, 'NuvikworkStandardWeb', { value: Object.freeze(sdk) });
