import { createPageApi, relayConnectivity } from './create-page-api.ts';
import { connect } from './transport.ts';

const transport = connect();
if (transport) {
  Object.defineProperty(globalThis, 'api', { value: createPageApi(transport), enumerable: true });
  relayConnectivity(transport, globalThis);
}
