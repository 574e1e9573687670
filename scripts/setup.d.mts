export function build(): void;
export function dropArgumentsOfLink(given: readonly string[]): readonly string[];
/** Returns the path of an installed program. */
export function findProgram(name: string): string | undefined;
export function failIfRunning(mapFile?: string): Promise<void>;
export function howToInstall(programs: readonly string[]): string;
export function installPrograms(programs: readonly string[]): string[];
export const mainProcessVariables: Readonly<Record<string, string>>;
/** The command that runs npm. */
export const npm: readonly string[];
export const nodeOptions: readonly string[];
export function runAptGet(args: string[], pauseMs?: number): boolean;
