export { ProjectsScreen as default } from '@/screens/locations/ProjectsScreen';
