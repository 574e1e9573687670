export function build(): void;
export const nodeOptions: readonly string[];
