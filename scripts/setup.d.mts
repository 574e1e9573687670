export function build(): void;
export function failIfRunning(mapFile?: string): Promise<void>;
export const mainProcessVariables: Readonly<Record<string, string>>;
export const nodeOptions: readonly string[];
export function runAptGet(args: string[], pauseMs?: number): boolean;
