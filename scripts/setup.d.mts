export function build(): void;
export const nodeOptions: readonly string[];
export function runAptGet(args: string[], pauseMs?: number): boolean;
