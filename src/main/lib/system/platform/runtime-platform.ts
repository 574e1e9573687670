// Use these for defaults only. Code that branches on the platform takes it as a parameter, so that tests can
// run every branch.

const platform: string = process.platform;

export const IS_HARMONY = platform === 'openharmony';
export const IS_MAC = platform === 'darwin';
export const IS_WINDOWS = platform === 'win32';
export const IS_LINUX = platform === 'linux';
