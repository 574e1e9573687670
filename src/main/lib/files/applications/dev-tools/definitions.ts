export interface LocalDevToolDefinition {
  name: string;
  /** The name of the macOS bundle, without ".app". */
  appName?: string;
  otherAppNames?: string[];
  fallbackPaths?: string[];
  /** Whether an edition or a version may follow the name of the macOS bundle. */
  hasEditions?: boolean;
  windowsExeNames?: string[];
  windowsCliName?: string;
  linuxCliNames?: string[];
  linuxDesktopIds?: string[];
}

export interface LocalDevToolInfo {
  id: string;
  name: string;
  appPath: string | null;
  /** A PNG image in base64. */
  icon: string | null;
  installed: boolean;
}

function ide(name: string, command: string): LocalDevToolDefinition {
  return {
    name,
    appName: name,
    hasEditions: true,
    windowsExeNames: [`${command}64.exe`],
    windowsCliName: command,
    linuxCliNames: [command],
    linuxDesktopIds: [`jetbrains-${command}.desktop`],
  };
}

export const LOCAL_DEV_TOOL_DEFINITIONS = {
  'default-app': { name: 'Default application' },
  folder: { name: 'File manager' },
  vscode: {
    name: 'Visual Studio Code',
    appName: 'Visual Studio Code',
    otherAppNames: ['Visual Studio Code - Insiders'],
    windowsExeNames: ['Code.exe'],
    windowsCliName: 'code',
    linuxCliNames: ['code'],
    linuxDesktopIds: ['code.desktop', 'com.visualstudio.code.desktop'],
  },
  sublime: {
    name: 'Sublime Text',
    appName: 'Sublime Text',
    windowsExeNames: ['sublime_text.exe'],
    linuxCliNames: ['subl'],
  },
  xcode: { name: 'Xcode', appName: 'Xcode', fallbackPaths: ['/Applications/Xcode-beta.app'] },
  'android-studio': ide('Android Studio', 'studio'),
  idea: ide('IntelliJ IDEA', 'idea'),
  rider: ide('Rider', 'rider'),
  goland: ide('GoLand', 'goland'),
  rustrover: ide('RustRover', 'rustrover'),
  pycharm: ide('PyCharm', 'pycharm'),
  webstorm: ide('WebStorm', 'webstorm'),
  phpstorm: ide('PhpStorm', 'phpstorm'),
} satisfies Record<string, LocalDevToolDefinition>;

export type LocalDevToolId = keyof typeof LOCAL_DEV_TOOL_DEFINITIONS;

export function getLocalDevToolAppNames({
  appName,
  otherAppNames = [],
}: LocalDevToolDefinition): string[] {
  return appName ? [appName, ...otherAppNames] : otherAppNames;
}

export function hasWindowsDetectionConfig(definition: LocalDevToolDefinition): boolean {
  return Boolean(definition.windowsExeNames ?? definition.windowsCliName);
}

/** The default application and the file manager count as installed without a path. */
export function describeTool(
  id: LocalDevToolId,
  appPath: string | null,
  icon: string | null = null,
): LocalDevToolInfo {
  const installed = appPath !== null || id === 'default-app' || id === 'folder';
  return { id, name: LOCAL_DEV_TOOL_DEFINITIONS[id].name, appPath, icon, installed };
}
