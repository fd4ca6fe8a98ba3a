/**
 * Import this first: it puts the core that the test has on board (`onBoard` of `attendanceCore/testing`), or none, in the
 * place of the simulated phone's.
 */
jest.doMock('#platform/attendanceCore', () => ({
  // Not before it is asked for: the helpers load services that load the port.
  get attendanceCore() {
    return jest.requireActual('@/services/attendanceCore/testing').attendanceCorePort;
  },
}));

export {};
