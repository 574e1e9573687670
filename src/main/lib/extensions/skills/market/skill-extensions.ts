import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { VersionCheck } from '#shared/extension-market/market-wire.ts';
import type { SharedLink } from '#shared/extension-market/skill-records.ts';
import type {
  CliReadiness,
  MarketInstallResult,
  PackageUrlRequest,
  SharedInstallResult,
  SharedZipRequest,
  SkillAnnouncement,
  SkillConflict,
  SkillConflictRequest,
} from '#shared/skills/market-records.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import type { MoveToTrash } from '../replaced-versions.ts';

type Listed = SkillHeader & { folderName: string };
type Filter = <Skill extends Listed>(skills: readonly Skill[]) => Promise<Skill[]>;

/** One skill of the public market. */
export interface MarketSkill {
  id: string;
  marketSkillId?: string;
  legacySkillId?: string;
  name: string;
  description: string;
  descriptionCn?: string;
  version: string;
  downloadUrl: string;
  /** The SHA-256 digest of the package. */
  fileHash?: string;
  iconUrl?: string;
  tags?: readonly string[];
  visibleIndustries?: readonly string[];
}

/** The selected industry of the public market. Its guards fail once the selection has changed. */
export interface MarketContext {
  code: string;
  isCurrent: () => boolean;
  assertCurrent: () => void;
}

/** The part of an organisation's marketplace configuration that prepares its tools. */
export interface MarketplaceConfig {
  enterprise?: { enabled?: boolean; [field: string]: unknown };
  [field: string]: unknown;
}

/** What the markets and the organisation's administration contribute to the skill service. */
export interface SkillServices {
  /** Removes the skills that the organisation hides. */
  filterByOrganization: Filter;
  /** Keep the skills that the selected industry shows. */
  filterInstalledByIndustry: Filter;
  filterBuiltinByIndustry: Filter;
  /** Returns whether agents may load a skill that the organisation has installed. */
  isLoadable: (folderName: string) => boolean;
  /** Throws for a skill that the user may not remove. */
  assertMayUninstall: (folderName: string) => Promise<void>;
  listAnnouncements: (language: 'zh' | 'en') => Promise<SkillAnnouncement[]>;

  /** Moves a folder to the system's trash. */
  moveToTrash: MoveToTrash;

  captureMarketContext: (industryCode: string) => MarketContext;
  market: {
    getSkill: (skillId: string, industryCode?: string) => Promise<MarketSkill>;
    findIconUrl: (skillId: string, industryCode?: string) => Promise<string | undefined>;
    checkVersions: () => Promise<VersionCheck>;
  };
  installer: {
    /** Downloads the package if it is not cached. */
    readPackageBody: (skill: MarketSkill) => Promise<string>;
    install: (folderName: string, entrySource?: string) => Promise<MarketInstallResult>;
    update: (
      folderName: string,
      options?: { replacesEdits?: boolean },
    ) => Promise<MarketInstallResult>;
    installFromUrl: (request: PackageUrlRequest) => Promise<SharedInstallResult>;
  };
  icons: {
    /** Returns local-file addresses. */
    cache: (skillId: string, iconUrl: string) => Promise<string | null>;
    findCached: (skillId: string) => Promise<string | null>;
  };
  sharing: {
    installSharedSkill: (
      shareId: string,
      options: { conflictResolution?: string; previewToken?: string; windowId?: number },
    ) => Promise<SharedInstallResult>;
    checkConflict: (
      folderName: string,
      source: Pick<SkillConflictRequest, 'shareId' | 'marketSkillId'>,
    ) => Promise<SkillConflict>;
    shareSkill: (folderName: string) => Promise<SharedLink>;
    getSkillPackage: (
      folderName: string,
    ) => Promise<{ zipBase64: string; fileName: string; fileSize: number }>;
    installFromZipBase64: (request: SharedZipRequest) => Promise<SharedInstallResult>;
    /** Notes the conflict on the window's permission to install the organisation's shared skill. */
    recordGrantConflict?: (grant: {
      shareId: string;
      installToken: string;
      windowId: number;
      type: SkillConflict['type'];
    }) => void;
  };
  organization: {
    fetchMarketplaceConfig: () => Promise<MarketplaceConfig>;
    storeMarketplaceConfig: (config: MarketplaceConfig) => void;
    loadMarketplaceConfig: () => MarketplaceConfig | null;
    findSkillIconUrl: (marketSkillId: string) => Promise<string | undefined>;
    syncConnectors: (config: MarketplaceConfig) => Promise<void>;
  };
  developerCli: {
    getReadiness: () => Promise<CliReadiness>;
    /** Return false if the configuration has no build for this platform. */
    canInstall: (config: MarketplaceConfig) => boolean;
    install: (config: MarketplaceConfig) => Promise<void>;
    /** Installs the command-line tool for single sign-on, if the configuration names one. */
    ensureSignOnCli: (config: MarketplaceConfig) => Promise<void>;
    installSkill: (request: {
      skillName: string;
      version?: string;
      displayName?: string;
      entrySource?: string;
    }) => Promise<unknown>;
    uninstallSkill: (skillName: string) => Promise<unknown>;
  };
}

/** Holds the registered services. Of several registrations of one service, the latest counts. */
export class SkillExtensions {
  readonly #registered: Partial<SkillServices>[] = [];

  register(services: Partial<SkillServices>): Dispose {
    this.#registered.push(services);
    return () => {
      const index = this.#registered.indexOf(services);
      if (index >= 0) this.#registered.splice(index, 1);
    };
  }

  find<Name extends keyof SkillServices>(name: Name): SkillServices[Name] | undefined {
    return this.#registered.findLast((services) => services[name] !== undefined)?.[name];
  }

  /** Throws `SKILL_SERVICE_UNAVAILABLE` if nobody has registered the service. */
  require<Name extends keyof SkillServices>(name: Name): SkillServices[Name] {
    const service = this.find(name);
    if (!service) throw new CodedError('SKILL_SERVICE_UNAVAILABLE', { details: { name } });
    return service;
  }
}
