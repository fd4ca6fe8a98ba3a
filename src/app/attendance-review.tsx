export { AttendanceReviewScreen as default } from '@/screens/attendanceReview/AttendanceReviewScreen';
