import type { JsonValue } from '../json.ts';
import type { AppViewCsp } from './manifest.ts';
import type { LocalizedText } from './structure.ts';

export type JsonSchema = { readonly [keyword: string]: JsonValue };

/** The part of an application that implements a tool or a hook. */
export type AppToolOwner =
  | { readonly kind: 'main' }
  | { readonly kind: 'service'; readonly serviceId: string };

/** Who may call a tool: the agent, the application's own views, or both. */
export type AppToolVisibility = 'model' | 'app';

export interface AppToolAnnotations {
  readonly title?: string;
  readonly readOnlyHint?: boolean;
  readonly destructiveHint?: boolean;
  readonly idempotentHint?: boolean;
  readonly openWorldHint?: boolean;
}

export interface AppToolMetadata {
  readonly resultFormat?: 'mcp';
  readonly _meta?: Readonly<Record<string, unknown>>;
  readonly annotations?: AppToolAnnotations;
}

export interface AppTool extends AppToolMetadata {
  readonly owner: AppToolOwner;
  readonly name: string;
  readonly displayName?: LocalizedText;
  /** What users read in place of the names and the fixed values of the input. */
  readonly inputNames?: Readonly<Record<string, LocalizedText>>;
  readonly description: string;
  readonly inputSchema: JsonSchema;
  readonly outputSchema?: JsonSchema;
  readonly visibility: readonly AppToolVisibility[];
  /** The page that shows the tool's result beside the conversation. */
  readonly mcpApp?: {
    readonly resourceUri: string;
    readonly _meta?: Readonly<Record<string, unknown>> & {
      readonly ui?: { readonly csp?: AppViewCsp; readonly prefersBorder?: boolean };
    };
  };
}

/** What the views of an application call, and what they are told. */
export interface AppContract {
  readonly id: string;
  readonly version: string;
  readonly commands: readonly AppCommand[];
  readonly events: readonly AppEvent[];
}

export interface AppCommand {
  readonly name: string;
  readonly summary: string;
  readonly inputSchema: JsonSchema;
  readonly outputSchema: JsonSchema;
  readonly progressSchema?: JsonSchema;
}

export interface AppEvent {
  readonly name: string;
  readonly summary: string;
  readonly payloadSchema: JsonSchema;
}

/** The requests of the host that the application's code answers. */
export interface AppDefinitionCallbacks {
  readonly provideAgent: boolean;
  readonly provideAgentContext: boolean;
  readonly provideHome: boolean;
  readonly onInstall: boolean;
}

export interface AppAgentHook {
  readonly owner: AppToolOwner;
  readonly [key: string]: unknown;
}

/** The checked Tool Catalog of a package. */
export interface AppToolCatalog {
  readonly contract?: AppContract;
  readonly tools: readonly AppTool[];
  readonly agentHooks: readonly AppAgentHook[];
  readonly definitionCallbacks: AppDefinitionCallbacks;
  readonly viewCloseLifecycle?: 'prepare-commit-v1';
  readonly fileOpenWithLifecycle?: 'prepared-save-v1';
}
