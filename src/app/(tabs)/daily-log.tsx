export { DailyLogScreen as default } from '@/screens/dailyLog/DailyLogScreen';
