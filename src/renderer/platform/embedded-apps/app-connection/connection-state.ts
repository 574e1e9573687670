export type ConnectionState =
  | 'idle'
  | 'connecting'
  | 'initializing'
  | 'ready'
  | 'closing'
  | 'closed';

/** Which end of a connection this is: the embedded application or the page that embeds it. */
export type ConnectionRole = 'app' | 'host';
