export { discoverRestoreNativeIdentities } from './discovery';
export { materializeRestoreNative } from './materialization';
