const nothing = () => {};

/** Where the buttons of the chats tab lead in a test that doesn't follow them. */
export const homeLeads = {
  onShowArchived: nothing,
  onOpenChat: nothing,
  onAddContact: nothing,
  onSearch: nothing,
  onProfile: nothing,
  onContacts: nothing,
  onDistribution: nothing,
  onProfileSwitcher: nothing,
  onTab: nothing,
};
