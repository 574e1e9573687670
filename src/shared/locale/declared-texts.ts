/** The features that keep their texts beside their other shared code, one line each. */
export * as apps from '#shared/apps/texts.ts';
export * as pages from '#shared/pages/texts.ts';
