/** The parts of the platform's library that we use. A bundle leaves out the rest of it, which is large. */
export { EventDispatcher, LoggerLevel, normalize, WSClient } from '@larksuiteoapi/node-sdk';
