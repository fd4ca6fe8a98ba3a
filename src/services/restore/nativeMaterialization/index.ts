export { discoverRestoreNativeIdentities } from './discovery';
export { materializeRestoreNative } from './materialization';
export { rehearseRestoreNative } from './rehearsal';
