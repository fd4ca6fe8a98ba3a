export { LinksCard } from './LinksCard';
export { PermissionsCard } from './PermissionsCard';
