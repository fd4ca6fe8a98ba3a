import { configure } from '@testing-library/react-native';

/** By itself the library gives a screen one second. */
configure({ asyncUtilTimeout: 120_000 });
