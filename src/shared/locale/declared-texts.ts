/** The features that keep their texts beside their other shared code, one line each. */
export * as pages from '#shared/pages/texts.ts';
