/** The ids of the demonstration company, its sites, people and machines. */
export const DEMONSTRATION = {
  company: 'company_casa_temeinica',
  sites: { aviatiei: 'site_bloc_aviatiei', titan: 'site_scoala_titan' },
  team: 'team_structura',
  workers: {
    ion: 'worker_ion_popescu',
    andrei: 'worker_andrei_dumitru',
    vasile: 'worker_vasile_munteanu',
    elena: 'worker_elena_stanciu',
    mihai: 'worker_mihai_radu',
  },
  machines: { excavator: 'machine_excavator', mixer: 'machine_mixer' },
} as const;
