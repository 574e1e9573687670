import type { AppActivation, AppMainRuntime, AppRetention } from './descriptors/main-runtime.ts';
import type { HostSkillsPolicy } from './descriptors/host-records.ts';
import type { LocalizedText } from './structure.ts';

export type NkappFormat = 'nkapp-v2' | 'nkapp-v3' | 'nkapp-v4' | 'nkapp-unknown-version';

/** The service of an application, which runs beside its Main. */
export interface AppServiceRuntime {
  readonly entry: string;
  readonly activation: AppActivation;
  readonly retention: AppRetention;
}

export interface AppSubagent {
  readonly id: string;
  readonly version: string;
  readonly description: string;
  readonly instructions: string;
  readonly hostTools: readonly string[];
}

/** The agent that a package of format 2 declares. Later formats provide theirs from code. */
export interface AppMainAgent {
  readonly id: string;
  readonly version: string;
  readonly instructions: string;
  readonly skills?: { readonly directory: string };
  readonly hostSkills?: HostSkillsPolicy;
  readonly subagents: readonly AppSubagent[];
}

export interface AppSurfaceSize {
  readonly initial: { readonly width: number; readonly height: number };
  readonly minimum: { readonly width: number; readonly height: number };
  readonly maximum: { readonly width: number; readonly height: number };
}

/** The file types that a view or a tool opens. */
export interface FileEntrypoint {
  readonly type: 'file';
  /** Lower-case endings such as ".csv" or ".tar.gz". */
  readonly extensions: readonly string[];
  readonly maxFileBytes?: number;
}

/** The origins that a view may use, by what it does with them. */
export interface AppViewCsp {
  readonly resourceDomains?: readonly string[];
  readonly connectDomains?: readonly string[];
  readonly frameDomains?: readonly string[];
  readonly baseUriDomains?: readonly string[];
  readonly wasmUnsafeEval?: boolean;
}

export interface AppViewSecurity {
  readonly csp: AppViewCsp;
}

export interface AppFileLifecycle {
  /** What happens to the view when the user opens its file in another application. */
  readonly externalOpen: 'keep-view' | 'prepare-save-and-close';
}

export interface AppView {
  readonly id: string;
  readonly title: string;
  readonly resourceUri: string;
  readonly entrypoints?: readonly FileEntrypoint[];
  readonly fileLifecycle?: AppFileLifecycle;
  readonly hideFileHeader?: boolean;
  /** The origins at which the view signs the user in with the maker's single sign-on. */
  readonly torvane?: { readonly zrvSso: readonly string[] };
  readonly security?: AppViewSecurity;
}

export interface AppCapabilities {
  readonly hostBridge?: { readonly providers: readonly string[] };
  readonly views?: readonly AppView[];
  readonly subscriptions?: readonly string[];
  readonly surfaces?: readonly { readonly size: AppSurfaceSize; readonly [key: string]: unknown }[];
  readonly desk?: { readonly view?: string };
}

/** Whether an application opens on a page of its own, or beside a task. */
export type AppOpenMode = 'gui' | 'desk';

export interface AppPresentation {
  /** The application has no entry of its own for the user. */
  readonly hidden?: boolean;
  readonly defaultOpenMode?: AppOpenMode;
}

/** A text in one or both languages of the product. */
export type SettingsText = string | LocalizedText;

export interface AppSettingsOption {
  readonly value: string;
  readonly label: SettingsText;
  readonly description?: SettingsText;
  readonly disabled?: boolean;
}

export interface AppStringListItem {
  readonly placeholder?: SettingsText;
  readonly minLength?: number;
  readonly maxLength?: number;
}

/** A setting that the user can change for an application. Every text field defaults to an empty text. */
export type AppSettingsField = {
  readonly key: string;
  readonly label: SettingsText;
  readonly description?: SettingsText;
} & (
  | { readonly type: 'boolean'; readonly default: boolean }
  | { readonly type: 'string'; readonly default: string }
  | { readonly type: 'directory'; readonly default: string }
  /** Stored encrypted, and therefore without a default. */
  | { readonly type: 'password'; readonly default: '' }
  | {
      readonly type: 'file';
      readonly default: string;
      readonly filters?: readonly AppSettingsFileFilter[];
    }
  | {
      readonly type: 'number';
      readonly default: number;
      readonly min?: number;
      readonly max?: number;
      readonly step?: number;
    }
  /** A key combination such as "mod+shift+k". */
  | { readonly type: 'shortcut'; readonly default: string }
  | {
      readonly type: 'choice';
      readonly default: string;
      readonly options: readonly AppSettingsOption[];
    }
  | {
      readonly type: 'multiChoice';
      readonly default: readonly string[];
      readonly options: readonly AppSettingsOption[];
    }
  | {
      readonly type: 'stringList';
      readonly default: readonly string[];
      readonly minItems?: number;
      readonly maxItems?: number;
      readonly uniqueItems?: boolean;
      readonly item?: AppStringListItem;
    }
);

/** The files that a dialog offers, by their extensions without a dot. */
export interface AppSettingsFileFilter {
  readonly name: string;
  readonly extensions: readonly string[];
}

/** The checked `manifest.json` of a package. Paths are relative to the root of the package. */
export interface AppManifest {
  readonly manifestVersion: 2 | 3 | 4;
  readonly type: 'nuvikwork-app';
  readonly id: string;
  readonly version: string;
  readonly name: string;
  readonly displayName?: LocalizedText;
  readonly description?: string;
  readonly author?: string;
  readonly icon?: string;
  readonly runtime: {
    readonly minVersion: string;
    readonly main: AppMainRuntime;
    readonly service?: AppServiceRuntime;
    readonly toolCatalog?: string;
  };
  readonly mainAgent?: AppMainAgent;
  readonly permissions: readonly string[];
  readonly capabilities: AppCapabilities;
  readonly entrypoints?: { readonly primaryView?: string };
  readonly presentation?: AppPresentation;
  readonly settings?: readonly AppSettingsField[];
  readonly ext: { readonly mcpApps?: boolean };
}
