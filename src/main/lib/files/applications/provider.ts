export interface FileApplication {
  /** A desktop file id, a bundle identifier or an executable's path. */
  identifier: string;
  name: string;
  path: string;
  /** A data URL. */
  icon: string | null;
}

export interface ApplicationList {
  apps: FileApplication[];
  defaultAppIdentifier: string | null;
}

export interface LaunchHooks {
  /** Runs immediately before the launch, and throws to prevent it. */
  beforeLaunch?: () => Promise<void>;
  /** Reports that the launcher or the application is no longer installed. */
  onUnavailable?: () => void;
}

/** Lists and launches the applications that one operating system associates with a file. */
export interface FileApplicationProvider {
  list(file: string): Promise<ApplicationList>;
  open(file: string, identifier: string, hooks?: LaunchHooks): Promise<void>;
}

const excludedApplications: Record<string, string[]> = {
  darwin: [
    'com.dovri.ide',
    'com.dovri.ide.insider',
    'com.dovri.app',
    'com.tencent.halvo.mac',
    'com.halvo.halvo-ai',
    'com.work.pc.doubao',
  ],
  win32: ['dovri.exe', 'halvo.exe', 'didaraz.exe', 'ravedarade.exe'],
  linux: ['dovri.desktop', 'halvo.desktop', 'ravedarade.desktop'],
};

/** Returns whether the application is one that is never offered for opening files. */
export function isExcludedApplication(
  app: { identifier: string; path?: string },
  platform: string,
): boolean {
  const value = platform === 'win32' ? app.path || app.identifier : app.identifier;
  const name = value.split(/[/\\]/).at(-1)!.toLowerCase();
  return excludedApplications[platform]?.includes(name) ?? false;
}

export function toPngDataUrl(base64: string | null): string | null {
  return base64 && `data:image/png;base64,${base64}`;
}
