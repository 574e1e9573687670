/** The texts of one area. `{name}` stands for a value; every language says the same. */
export type Texts = Record<`${string}.${string}`, { en: string; zh: string }>;
