// Use these for defaults only. Code that branches on the platform takes it as a parameter, so that tests can
// run every branch.

const platform: string = process.platform;

export const IS_HARMONY = platform === 'openharmony';
